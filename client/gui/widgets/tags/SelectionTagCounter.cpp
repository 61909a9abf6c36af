#include "client/gui/widgets/tags/SelectionTagCounter.h"

#include <algorithm>
#include <functional>
#include <iterator>
#include <numeric>
#include <ranges>

#include <boost/unordered/unordered_flat_map.hpp>
#include <boost/unordered/unordered_flat_set.hpp>
#include <fmt/format.h>

#include "client/core/tag_rules/TagSiblings.h"
#include "client/core/tags/TagDisplay.h"
#include "foundation/base/text/HumanTexts.h"

namespace tarvel::client {

namespace {

using Rows = SelectionTagCounter::Rows;
using StatusCounts = SelectionTagCounter::StatusCounts;
using Settings = SelectionTagCounter::Settings;
using Entry = std::pair<const TagText, StatusCounts>;

constexpr size_t MAX_MOVED_ROWS = 200;

struct TextHash {
    using is_transparent = void;
    size_t operator()(std::string_view text) const { return std::hash<std::string_view>()(text); }
};

CountedTag GetCountedTag(std::string_view tag, const StatusCounts& counts) {
    return {tag, std::accumulate(counts.begin(), counts.end(), int64_t{0})};
}

Rows MakeRows(const std::vector<const Entry*>& entries, const Settings& settings) {
    std::vector<std::pair<const TagText*, StatusCounts>> shown;
    std::vector<CountedTag> counted;
    for (const Entry* entry : entries) {
        StatusCounts counts = entry->second;
        for (size_t status = 0; status < counts.size(); ++status) {
            if (!settings.show[status]) counts[status] = 0;
        }
        if (counts == StatusCounts{}) continue;
        shown.emplace_back(&entry->first, counts);
        counted.push_back(GetCountedTag(entry->first, counts));
    }
    Rows rows;
    rows.tags.reserve(shown.size());
    rows.counts.reserve(shown.size());
    for (size_t index : GetTagSortOrder(settings.sort, counted)) {
        rows.tags.emplace_back(*shown[index].first);
        rows.counts.push_back(shown[index].second);
    }
    return rows;
}

// Both are sorted already. Each of the few rows finds its place by a binary search.
Rows MergeRows(const Rows& many, const Rows& few, TagSortType sort) {
    const auto get_counted = [](const Rows& rows, size_t row) {
        return GetCountedTag(rows.tags[row].GetText(), rows.counts[row]);
    };
    Rows merged;
    merged.tags.reserve(many.tags.size() + few.tags.size());
    merged.counts.reserve(many.tags.size() + few.tags.size());
    const auto append = [&merged](const Rows& rows, size_t begin, size_t end) {
        merged.tags.insert(merged.tags.end(), rows.tags.begin() + begin, rows.tags.begin() + end);
        merged.counts.insert(merged.counts.end(), rows.counts.begin() + begin, rows.counts.begin() + end);
    };
    size_t next = 0;
    for (size_t row = 0; row < few.tags.size(); ++row) {
        const auto left = std::views::iota(next, many.tags.size());
        const auto place = std::ranges::partition_point(left, [&](size_t other) {
            return GetTagSortOrder(sort, {get_counted(many, other), get_counted(few, row)}).front() == 0;
        });
        const size_t end = next + static_cast<size_t>(place - left.begin());
        append(many, std::exchange(next, end), end);
        append(few, row, row + 1);
    }
    append(many, next, many.tags.size());
    return merged;
}

}  // namespace

// The counts, and which of them have changed since the last call of UpdateRows.
class SelectionTagCounter::Counts {
public:
    void Add(const TagText& tag, size_t status, int amount) {
        if (!many_changed_ && changed_.insert(tag).second) many_changed_ = changed_.size() > MAX_MOVED_ROWS;
        const auto entry = counts_.try_emplace(tag).first;
        uint32_t& count = entry->second[status];
        // The count may be 0 already when the siblings change during a call; the next call starts again.
        if (amount > 0 || count > 0) count += amount;
        if (entry->second == StatusCounts{}) counts_.erase(entry);
    }
    void Clear() {
        counts_.clear();
        many_changed_ = true;
    }
    void SortAgain() { many_changed_ = true; }

    void UpdateRows(std::shared_ptr<const Rows>& rows, const Settings& settings) {
        std::vector<const Entry*> entries;
        if (many_changed_) {
            entries.reserve(counts_.size());
            for (const Entry& entry : counts_) entries.push_back(&entry);
            rows = std::make_shared<const Rows>(MakeRows(entries, settings));
        } else if (!changed_.empty()) {
            for (const TagText& tag : changed_) {
                if (const auto entry = counts_.find(tag); entry != counts_.end()) entries.push_back(&*entry);
            }
            Rows unchanged;
            for (size_t row = 0; row < rows->tags.size(); ++row) {
                if (changed_.contains(rows->tags[row].GetText())) continue;
                unchanged.tags.push_back(rows->tags[row]);
                unchanged.counts.push_back(rows->counts[row]);
            }
            rows = std::make_shared<const Rows>(MergeRows(unchanged, MakeRows(entries, settings), settings.sort));
        }
        changed_.clear();
        many_changed_ = false;
    }

private:
    boost::unordered_flat_map<TagText, StatusCounts, TagTextHash> counts_;
    boost::unordered_flat_set<TagText, TextHash, std::equal_to<>> changed_;
    bool many_changed_ = true;  // changed_ is incomplete
};

SelectionTagCounter::SelectionTagCounter(const TagSiblings& siblings)
    : siblings_(siblings), counts_(std::make_unique<Counts>()) {}
SelectionTagCounter::~SelectionTagCounter() = default;

std::vector<TagsManager::Ptr> GetTagsManagers(const std::vector<MediaPtr>& media) {
    std::vector<TagsManager::Ptr> files;
    files.reserve(media.size());
    for (const MediaPtr& item : media) {
        if (item->IsCollection()) {
            std::ranges::move(static_cast<const MediaCollection&>(*item).GetSingletonsTagsManagers(),
                              std::back_inserter(files));
        } else {
            files.push_back(item->GetTagsManager());
        }
    }
    return files;
}

std::shared_ptr<const SelectionTagCounter::Rows> SelectionTagCounter::Count(std::vector<TagsManager::Ptr> files,
                                                                            const Settings& settings) {
    if (settings != settings_) counts_->SortAgain();
    UpdateCounts(std::move(files), settings);
    counts_->UpdateRows(rows_, settings);
    return rows_;
}

void SelectionTagCounter::UpdateCounts(std::vector<TagsManager::Ptr> files, const Settings& settings) {
    const uint64_t generation = siblings_.GetGeneration();
    const bool can_go_on = generation == siblings_generation_ &&
                           settings.tag_service_key == settings_.tag_service_key &&
                           settings.collapse_siblings == settings_.collapse_siblings;
    siblings_generation_ = generation;
    settings_ = settings;
    if (can_go_on && CountChangedTags(files)) {
        files_ = std::move(files);
        return;
    }

    std::vector<TagsManager::Ptr> before = std::exchange(files_, files);
    std::ranges::sort(before);
    std::ranges::sort(files);
    std::vector<TagsManager::Ptr> left, arrived;
    std::ranges::set_difference(before, files, std::back_inserter(left));
    std::ranges::set_difference(files, before, std::back_inserter(arrived));
    if (!can_go_on || left.size() + arrived.size() > files.size()) {
        counts_->Clear();
        left.clear();
        arrived = std::move(files);
    }
    for (const auto& file : arrived) AddFile(*file, 1);
    for (const auto& file : left) AddFile(*file, -1);
}

// Compares the tags of each file with those of the file that was in its place. Returns false, with nothing counted, if
// so many differ that these must be other files.
bool SelectionTagCounter::CountChangedTags(const std::vector<TagsManager::Ptr>& files) {
    if (files.size() != files_.size()) return false;
    struct Change {
        TagText tag;
        size_t status;
        int amount;
    };
    std::vector<Change> changes;
    const auto compare = [&changes](const StatusesToTags& before, const StatusesToTags& after) {
        for (size_t status = 0; status < after.tags.size(); ++status) {
            const TagSet &old_tags = before.tags[status], &new_tags = after.tags[status];
            auto old_tag = old_tags.begin(), new_tag = new_tags.begin();
            while (old_tag != old_tags.end() || new_tag != new_tags.end()) {
                const bool both = old_tag != old_tags.end() && new_tag != new_tags.end();
                if (both && *old_tag == *new_tag) {
                    ++old_tag;
                    ++new_tag;
                } else if (both ? *old_tag < *new_tag : old_tag != old_tags.end()) {
                    changes.push_back({*old_tag++, status, -1});
                } else {
                    changes.push_back({*new_tag++, status, 1});
                }
            }
        }
    };
    const size_t max_changes = 100 + 4 * files.size();
    for (size_t i = 0; i < files.size(); ++i) {
        if (files[i] == files_[i]) continue;
        UseTags(*files_[i], [&](const StatusesToTags& before) {
            UseTags(*files[i], [&](const StatusesToTags& after) { compare(before, after); });
        });
        if (changes.size() > max_changes) return false;
    }
    for (const Change& change : changes) counts_->Add(change.tag, change.status, change.amount);
    return true;
}

void SelectionTagCounter::AddFile(const TagsManager& file, int amount) {
    UseTags(file, [&](const StatusesToTags& tags) {
        for (size_t status = 0; status < tags.tags.size(); ++status) {
            for (const TagText& tag : tags.tags[status]) counts_->Add(tag, status, amount);
        }
    });
}

// Calls use(tags) with the tags of the file that are to be counted.
template <class Use>
void SelectionTagCounter::UseTags(const TagsManager& file, const Use& use) const {
    const ServiceKey& service_key = settings_.tag_service_key;
    if (service_key == COMBINED_TAG_SERVICE_KEY) {
        use(*file.GetCombined());
    } else if (settings_.collapse_siblings) {
        use(siblings_.CollapseStatusesToTags(service_key, file.GetStatusesToTags(service_key)));
    } else {
        use(file.GetStatusesToTags(service_key));
    }
}

std::string GetStatusCountsText(const SelectionTagCounter::StatusCounts& counts, bool with_numbers) {
    static constexpr std::pair<ContentStatus, std::string_view> marks[] = {{CONTENT_STATUS_CURRENT, ""},
                                                                           {CONTENT_STATUS_PENDING, "+"},
                                                                           {CONTENT_STATUS_PETITIONED, "-"},
                                                                           {CONTENT_STATUS_DELETED, "X"}};
    std::string text;
    for (const auto& [status, mark] : marks) {
        if (counts[status] == 0 || (!with_numbers && mark.empty())) continue;
        text += fmt::format(" ({}{})", mark, with_numbers ? ToHumanInt(counts[status]) : "");
    }
    return text;
}

}  // namespace tarvel::client
