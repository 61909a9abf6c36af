#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "foundation/runtime/database/Sqlite.h"

namespace tarvel::client {

// Finds namespaces and subtags by texts in which each "*" stands for any run of characters, and everything else for
// itself in either case.

// For "… LIKE ? ESCAPE '\'".
std::string ConvertWildcardToSQLiteLikeParameter(std::string_view wildcard);

// Whether LIKE would find the text by such a parameter.
bool IsLike(const std::string& text, const std::string& like_parameter);

std::vector<int64_t> FindNamespaceIdsByWildcard(Sqlite& db, std::string_view wildcard);
std::vector<int64_t> FindSubtagIdsByWildcard(Sqlite& db, std::string_view wildcard);

}  // namespace tarvel::client
