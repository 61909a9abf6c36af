#pragma once

#include <memory>
#include <optional>

#include "foundation/base/model/Constants.h"
#include "foundation/network/http/HttpMessages.h"
#include "foundation/network/http/RequestArguments.h"

namespace tarvel {

namespace client {
class APIPermissions;
}
namespace repository {
class Account;
}

// A request on its way through the steps of a resource. Each step adds what it found out for those after it.
struct TarvelRequest : HttpRequest {
    explicit TarvelRequest(HttpRequest request) : HttpRequest(std::move(request)) {}

    HttpBody body;
    uint64_t max_body_size = READ_BLOCK_SIZE;  // a path that takes more says so before the body comes
    bool keeps_body = true;                    // otherwise a large one is only counted
    std::filesystem::path body_folder;         // where a file of it is made; see HttpBody
    HttpHeaders response_headers;              // for the answer, whether it succeeds or not
    bool took_first_steps = false;
    bool is_tarvel_user_agent = false;
    std::shared_ptr<const void> large_body_turn;  // released after the arguments below
    ParsedRequestArguments parsed_request_args;

    std::shared_ptr<repository::Account> tarvel_account;             // of the repository server's callers
    std::shared_ptr<client::APIPermissions> client_api_permissions;  // of the client API's callers
};

}  // namespace tarvel
