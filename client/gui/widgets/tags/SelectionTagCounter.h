#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "client/gui/widgets/tags/Term.h"
#include "client/media/lists/MediaTagCounts.h"

namespace tarvel::client {

class TagSiblings;

// The tags of each file of the media; a collection gives those of its members. For the GUI thread. The results are
// immutable, so a worker may count them.
std::vector<TagsManager::Ptr> GetTagsManagers(const std::vector<MediaPtr>& media);

// Counts how many files of a selection have each tag. It remembers the files of its last call and counts only the
// difference; a file whose tags have changed has another TagsManager and so is part of that difference. When the files
// are the same and few tags have changed, as after a new tag for all of them, neither other tags are counted nor all
// rows sorted again.
//
// Not thread-safe: one thread at a time may use it.
class SelectionTagCounter {
public:
    using StatusCounts = std::array<uint32_t, 4>;  // by ContentStatus

    struct Settings {
        ServiceKey tag_service_key = COMBINED_TAG_SERVICE_KEY;
        bool collapse_siblings = false;
        std::array<bool, 4> show{};  // by ContentStatus
        TagSortType sort = SORT_BY_LEXICOGRAPHIC_ASC;
        bool operator==(const Settings&) const = default;
    };

    // The tags that have a count in a shown status, sorted.
    struct Rows {
        Terms tags;
        std::vector<StatusCounts> counts;  // by row; 0 for statuses that are not shown
    };

    // The siblings must outlive this object.
    explicit SelectionTagCounter(const TagSiblings& siblings);
    ~SelectionTagCounter();

    // Returns the same object as before when nothing has changed.
    std::shared_ptr<const Rows> Count(std::vector<TagsManager::Ptr> files, const Settings& settings);

private:
    class Counts;

    void UpdateCounts(std::vector<TagsManager::Ptr> files, const Settings& settings);
    bool CountChangedTags(const std::vector<TagsManager::Ptr>& files);
    void AddFile(const TagsManager& file, int amount);
    template <class Use>
    void UseTags(const TagsManager& file, const Use& use) const;

    const TagSiblings& siblings_;
    Settings settings_;
    uint64_t siblings_generation_ = 0;
    std::vector<TagsManager::Ptr> files_;
    std::unique_ptr<Counts> counts_;
    std::shared_ptr<const Rows> rows_;
};

// " (5) (+2) (-1) (X3)", or " (+) (-) (X)" without numbers. Statuses with a count of 0 are left out.
std::string GetStatusCountsText(const SelectionTagCounter::StatusCounts& counts, bool with_numbers);

}  // namespace tarvel::client
