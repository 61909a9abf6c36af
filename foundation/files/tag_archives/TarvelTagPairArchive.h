#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "foundation/files/tag_archives/TagArchiveFile.h"

namespace tarvel {

enum TagPairType : int {
    TAG_PAIR_TYPE_SIBLINGS = 0,  // the first tag is replaced by the second
    TAG_PAIR_TYPE_PARENTS = 1,   // the first tag implies the second
};

// A file with which tag siblings or tag parents are exported and imported. It holds only one of the two kinds.
class TarvelTagPairArchive : public TagArchiveFile {
public:
    using Pair = std::pair<std::string, std::string>;

    explicit TarvelTagPairArchive(const std::string& path);

    // Throw, and write nothing, while no pair type is set. Pairs that are there already are no error.
    void AddPair(const std::string& tag_1, const std::string& tag_2) { AddPairs({{tag_1, tag_2}}); }
    void AddPairs(const std::vector<Pair>& pairs);

    void DeletePair(const std::string& tag_1, const std::string& tag_2) { DeletePairs({{tag_1, tag_2}}); }
    void DeletePairs(const std::vector<Pair>& pairs);

    bool HasPair(std::string_view tag_1, std::string_view tag_2);
    ArchiveRows<Pair> IteratePairs();

    std::optional<TagPairType> GetPairType() const { return pair_type_; }
    void SetPairType(TagPairType type);
    bool HasPairTypeSet() const { return pair_type_.has_value(); }

private:
    int64_t FindOrAddTag(const std::string& tag);

    std::optional<TagPairType> pair_type_;
};

}  // namespace tarvel
