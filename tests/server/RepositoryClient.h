#pragma once

#include <memory>
#include <optional>
#include <string>

#include "foundation/network/http/HttpMessages.h"
#include "foundation/network/repository/RepositoryProtocol.h"

namespace tarvel::test {

// The arguments of a request: With("since", 0, "num", 3).
template <class Value, class... More>
SerialisableDictionary With(const char* name, const Value& value, const More&... more) {
    SerialisableDictionary arguments;
    if constexpr (sizeof...(more) > 0) arguments = With(more...);
    arguments.Set(name, value);
    return arguments;
}

// Speaks to one service of a server as a client's computer does: over TLS, and by the bytes of the protocol only. Waits
// while the server is busy, and logs in anew when a session has expired. For one thread at a time.
class RepositoryClient {
public:
    explicit RepositoryClient(int port);
    ~RepositoryClient();

    Bytes access_key_;   // who asks, when there is no session
    Bytes session_key_;  // who asks

    HttpAnswer Request(const std::string& method, const std::string& path, const std::string& content_type = {},
                       const std::string& body = {});

    // Throw std::runtime_error with the status and text of an answer that is no success.
    ParsedRequestArguments Get(const std::string& path, const SerialisableDictionary& arguments = {});
    ParsedRequestArguments Post(const std::string& path, const SerialisableDictionary& arguments = {});

    // "403 You do not have permission to do that."; what a success says is left out.
    std::string TryGet(const std::string& path, const SerialisableDictionary& arguments = {});
    std::string TryPost(const std::string& path, const SerialisableDictionary& arguments = {});

    // Uses a registration key, checks the access key, and begins a session.
    void Register(const Bytes& registration_key);
    void LogIn();

private:
    struct Connection;

    HttpAnswer Exchange(const std::string& request);

    const int port_;
    std::unique_ptr<Connection> connection_;
};

}  // namespace tarvel::test
