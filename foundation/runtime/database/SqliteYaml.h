#pragma once

#include "foundation/base/serialisation/Yaml.h"
#include "foundation/runtime/database/Sqlite.h"

namespace tarvel {

// Columns of older records, which hold YAML text.
template <>
struct SqliteTraits<YamlValue> {
    static int Bind(sqlite3_stmt* statement, int index, const YamlValue& value, sqlite3_destructor_type) {
        return SqliteTraits<std::string_view>::Bind(statement, index, DumpYaml(value), SQLITE_TRANSIENT);
    }
    static YamlValue Read(sqlite3_stmt* statement, int column) {
        return ParseYaml(SqliteTraits<std::string_view>::Read(statement, column));
    }
};

}  // namespace tarvel
