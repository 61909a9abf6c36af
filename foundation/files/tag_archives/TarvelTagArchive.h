#pragma once

#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "foundation/base/Bytes.h"
#include "foundation/base/TextLookup.h"
#include "foundation/files/tag_archives/TagArchiveFile.h"

namespace tarvel {

// All hashes in one archive are of one type.
enum HashType : int {
    HASH_TYPE_MD5 = 0,
    HASH_TYPE_SHA1 = 1,
    HASH_TYPE_SHA256 = 2,
    HASH_TYPE_SHA512 = 3,
};
inline constexpr TextLookup<HashType, 4> hash_type_to_str_lookup{{{
    {HASH_TYPE_MD5, "md5"},
    {HASH_TYPE_SHA1, "sha1"},
    {HASH_TYPE_SHA256, "sha256"},
    {HASH_TYPE_SHA512, "sha512"},
}}};
std::optional<HashType> hash_str_to_type_lookup(std::string_view text);

// A file with which the tags of files are exported and imported, by the files' hashes.
class TarvelTagArchive : public TagArchiveFile {
public:
    using Tags = std::set<std::string>;
    using HashTags = std::pair<Hash, Tags>;

    explicit TarvelTagArchive(const std::string& path);

    void AddMapping(const Hash& hash, std::string_view tag);
    void AddMappings(const Hash& hash, const Tags& tags);
    void SetMappings(const Hash& hash, const Tags& tags);  // in place of all that the hash had
    void DeleteMapping(const Hash& hash, std::string_view tag);
    void DeleteMappings(const Hash& hash);

    Tags GetMappings(const Hash& hash);  // empty for an unknown hash
    bool HasHash(const Hash& hash);

    ArchiveRows<Hash> IterateHashes();
    ArchiveRows<HashTags> IterateMappings();  // of each hash that has tags

    // Returns the stored hash type. If none is stored, it infers the type from the first hash's length and stores it,
    // or throws.
    HashType GetHashType();
    void SetHashType(HashType type);
    bool HasHashTypeSet() { return ReadHashType().has_value(); }

    // The namespaces of the archive's tags, always with the empty one. They are kept as tags are added, and not taken
    // away with them.
    const std::set<std::string>& GetNamespaces() const { return namespaces_; }
    void DeleteNamespaces();
    void RebuildNamespaces(const std::set<std::string>& namespaces_to_exclude = {});

private:
    std::optional<int64_t> FindHash(const Hash& hash);
    Tags ReadTags(int64_t hash_id);
    std::optional<HashType> ReadHashType();
    void ReadNamespaces();
    void Change(const std::function<void()>& work);  // as Atomically, for work that may add namespaces
    void AddNamespace(const std::string& tag_namespace);
    void Insert(const Hash& hash, const Tags& tags);

    std::set<std::string> namespaces_;
};

}  // namespace tarvel
