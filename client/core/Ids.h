#pragma once

#include <cstdint>

namespace tarvel::client {

// Numbers under which the database knows hashes, tags, services and texts. They never leave the client.
using HashId = int64_t;
using TagId = int64_t;
using ServiceId = int64_t;

}  // namespace tarvel::client
