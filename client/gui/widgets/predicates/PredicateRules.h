#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "client/media/search/Predicate.h"

// How the texts that a user enters become the values of system predicates. Input that cannot be searched for throws
// VetoException with a message for the user.

namespace tarvel::client {

// One hash on each line, without repeats. Only the hexadecimal digits of a line count. There must be at least one hash,
// and each must have the length of the type: "sha256", "md5", "sha1" or "sha512".
std::vector<Bytes> ParseHashes(std::string_view text, std::string_view hash_type);

KnownURLsTest MakeExactURLTest(bool has, std::string_view url);
KnownURLsTest MakeDomainTest(bool has, std::string_view domain);
KnownURLsTest MakeURLRegexTest(bool has, const std::string& pattern);

}  // namespace tarvel::client
