#include "client/db/tags/TagWildcards.h"

#include "foundation/base/text/Text.h"

namespace tarvel::client {

std::string ConvertWildcardToSQLiteLikeParameter(std::string_view wildcard) {
    std::string pattern;
    for (char c : ToLower(wildcard)) {  // all tags are stored in lower case; LIKE knows the cases of ASCII only
        if (c == '*') {
            pattern += '%';
            continue;
        }
        if (c == '%' || c == '_' || c == '\\') pattern += '\\';
        pattern += c;
    }
    return pattern;
}

bool IsLike(const std::string& text, const std::string& like_parameter) {
    return sqlite3_strlike(like_parameter.c_str(), text.c_str(), '\\') == 0;
}

std::vector<int64_t> FindNamespaceIdsByWildcard(Sqlite& db, std::string_view wildcard) {
    return db.QueryList<int64_t>("SELECT namespace_id FROM namespaces WHERE namespace LIKE ? ESCAPE '\\';",
                                 ConvertWildcardToSQLiteLikeParameter(wildcard));
}

std::vector<int64_t> FindSubtagIdsByWildcard(Sqlite& db, std::string_view wildcard) {
    std::string pattern = ConvertWildcardToSQLiteLikeParameter(wildcard);
    // Those that begin with a text stand side by side in the index.
    std::string begin = ToLower(wildcard.substr(0, wildcard.find('*')));
    if (begin.empty()) {
        return db.QueryList<int64_t>("SELECT subtag_id FROM subtags WHERE subtag LIKE ? ESCAPE '\\';", pattern);
    }
    std::string end = begin + "\U0010FFFF";
    return db.QueryList<int64_t>(
        "SELECT subtag_id FROM subtags WHERE subtag >= ? AND subtag < ? AND subtag LIKE ? ESCAPE '\\';", begin, end,
        pattern);
}

}  // namespace tarvel::client
