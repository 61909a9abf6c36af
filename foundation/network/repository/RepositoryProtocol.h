#pragma once

#include <string>
#include <string_view>

#include "foundation/network/http/RequestArguments.h"

// The two forms in which client and server send each other arguments: the query of a GET, and the body of a POST or of
// an answer. Both sides name the same things by the same names and types:
//
//     query   expires, num, since, content_type, action, status (integers); access_key, account_type_key, hash,
//             registration_key, update_hash (Bytes); subject_identifier (AccountIdentifier)
//     body    access_key (Bytes), account (AccountPtr), account_types (std::vector<AccountTypePtr>), registration_keys
//             (std::vector<Bytes>), services (std::vector<ServerServicePtr>), service_keys_to_access_keys
//             (std::map<Bytes, Bytes>), deletee_account_type_keys_to_new_account_type_keys
//             (SerialisableBytesDictionary), metadata_slice (Metadata), petition (Petition), client_to_server_update
//             (ClientToServerUpdate), and plain data

namespace tarvel::repository {

// The client builds a query string with this. It has no "?", and is empty without arguments.
std::string DumpToGETQuery(const SerialisableDictionary& arguments);

// The server parses a query string with this.
ParsedRequestArguments ParseTarvelNetworkGETArgs(std::string_view query);

// A body, made and read by either side. No bytes are no arguments. Reading throws BadRequestException for an object
// that is no dictionary, and SerialisationException for bytes that are no object at all.
Bytes DumpTarvelArgsToNetworkBytes(const SerialisableDictionary& arguments);
ParsedRequestArguments ParseNetworkBytesToParsedTarvelArgs(const Bytes& network_bytes);

}  // namespace tarvel::repository
