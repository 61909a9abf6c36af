#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "foundation/base/Actions.h"
#include "foundation/base/serialisation/Serialisable.h"
#include "foundation/base/serialisation/Yaml.h"

// The database as a store of whole objects.

namespace tarvel::client {

// An object as it was when this was made. The database's thread writes it later, while its owner changes on.
struct StoredObject {
    int type;
    std::optional<std::string> name;
    int version;
    JsonValue info;

    static StoredObject From(const SerialisableBase& object);
};

namespace action {

// The database stores one object of each type. The read returns null when there is none.
inline constexpr ReadAction<SerialisablePtr(int type)> serialisable{"serialisable"};
inline constexpr WriteAction<void(StoredObject)> write_serialisable{"serialisable"};

// The read returns all objects of the type if no name is given; otherwise the newest of that name, or the one with the
// given timestamp.
inline constexpr ReadAction<std::vector<SerialisablePtr>(int type, std::optional<std::string> name,
                                                         std::optional<int64_t> timestamp)>
    serialisable_named{"serialisable_named"};
inline constexpr ReadAction<std::set<std::string>(int type)> serialisable_names{"serialisable_names"};
inline constexpr ReadAction<std::map<std::string, std::vector<int64_t>>(int type)>
    serialisable_names_to_backup_timestamps{"serialisable_names_to_backup_timestamps"};
inline constexpr WriteAction<void(int type, std::optional<std::string> name, std::optional<int64_t> timestamp)>
    delete_serialisable_named{"delete_serialisable_named"};
inline constexpr WriteAction<void(std::vector<int> types, std::vector<StoredObject>)> serialisables_overwrite{
    "serialisables_overwrite"};

// These store plain values by name. The read returns null for a missing name; writing null deletes the value.
inline constexpr ReadAction<JsonValue(std::string name)> serialisable_simple{"serialisable_simple"};
inline constexpr WriteAction<void(std::string name, JsonValue)> write_serialisable_simple{"serialisable_simple"};

// The older options, completed with the defaults of keys that are missing.
inline constexpr ReadAction<YamlValue()> options{"options"};
inline constexpr WriteAction<void(YamlValue)> save_options{"save_options"};
inline constexpr WriteAction<void(std::optional<std::string>)> set_password{"set_password"};

// Older records: imageboards by site, and the shares of the local booru by key.
inline constexpr ReadAction<std::map<std::string, YamlValue>(std::optional<std::string> name)> imageboards{
    "imageboards"};
inline constexpr WriteAction<void(std::string name, YamlValue)> imageboard{"imageboard"};
inline constexpr WriteAction<void(std::string name)> delete_imageboard{"delete_imageboard"};

inline constexpr ReadAction<std::vector<Bytes>()> local_booru_share_keys{"local_booru_share_keys"};
inline constexpr ReadAction<std::optional<YamlValue>(Bytes share_key)> local_booru_share{"local_booru_share"};
inline constexpr ReadAction<std::map<Bytes, YamlValue>()> local_booru_shares{"local_booru_shares"};
inline constexpr WriteAction<void(Bytes share_key, YamlValue)> write_local_booru_share{"local_booru_share"};
inline constexpr WriteAction<void(Bytes share_key)> delete_local_booru_share{"delete_local_booru_share"};

}  // namespace action
}  // namespace tarvel::client
