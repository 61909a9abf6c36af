#pragma once

#include <optional>
#include <string_view>

#include "foundation/base/model/Enumerations.h"
#include "foundation/network/repository/Credentials.h"

// Requests to a server that is not a service of the client yet. They run under the test service, so no real service is
// charged or delayed, try one connection only, and throw the network job's exception. For workers.

namespace tarvel::client {

struct ImportContext;

void TestAddress(const ImportContext& client, ServiceType service_type, const repository::Credentials& address);

// Reads a registration key as the user types it, with or without its leading "r". Any thread may call this one.
std::optional<Bytes> ParseRegistrationKey(std::string_view text);

// These send a key, and only to a server that shows the certificate, if one is given.
Bytes FetchAccessKey(const ImportContext& client, const repository::Credentials& address, const Bytes& registration_key,
                     const std::optional<Bytes>& certificate = {});
// Whether the server knows the access key. Throws WrongServiceTypeException for a server of another type.
bool VerifyAccessKey(const ImportContext& client, ServiceType service_type, const repository::Credentials& credentials,
                     const std::optional<Bytes>& certificate = {});

}  // namespace tarvel::client
