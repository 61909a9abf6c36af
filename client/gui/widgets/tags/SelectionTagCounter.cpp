#include "client/gui/widgets/tags/SelectionTagCounter.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <numeric>

#include <fmt/format.h>

#include "client/core/tag_rules/TagSiblings.h"
#include "client/core/tags/TagDisplay.h"
#include "foundation/base/text/HumanTexts.h"

namespace tarvel::client {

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
    const bool same_settings = settings == settings_;
    const bool counts_changed = UpdateCounts(std::move(files), settings);
    if (!rows_ || counts_changed || !same_settings) rows_ = MakeRows();
    return rows_;
}

bool SelectionTagCounter::UpdateCounts(std::vector<TagsManager::Ptr> files, const Settings& settings) {
    std::ranges::sort(files);
    std::vector<TagsManager::Ptr> left, arrived;
    std::ranges::set_difference(files_, files, std::back_inserter(left));
    std::ranges::set_difference(files, files_, std::back_inserter(arrived));

    const uint64_t generation = siblings_.GetGeneration();
    const bool start_again =
        generation != siblings_generation_ || settings.tag_service_key != settings_.tag_service_key ||
        settings.collapse_siblings != settings_.collapse_siblings || left.size() + arrived.size() > files.size();
    siblings_generation_ = generation;
    settings_ = settings;
    files_ = std::move(files);

    if (start_again) {
        counts_.clear();
        for (const auto& file : files_) AddFile(*file, 1);
        return true;
    }
    for (const auto& file : arrived) AddFile(*file, 1);
    for (const auto& file : left) AddFile(*file, -1);
    return !left.empty() || !arrived.empty();
}

void SelectionTagCounter::AddFile(const TagsManager& file, int amount) {
    auto add = [&](const StatusesToTags& tags) {
        for (size_t status = 0; status < tags.tags.size(); ++status) {
            for (const TagText& tag : tags.tags[status]) {
                auto entry = counts_.try_emplace(tag).first;
                uint32_t& count = entry->second[status];
                // The count may be 0 already when the siblings change during a call; the next call starts again.
                if (amount > 0 || count > 0) count += amount;
                if (entry->second == StatusCounts{}) counts_.erase(entry);
            }
        }
    };
    const ServiceKey& service_key = settings_.tag_service_key;
    if (service_key == COMBINED_TAG_SERVICE_KEY) {
        add(*file.GetCombined());
    } else if (settings_.collapse_siblings) {
        add(siblings_.CollapseStatusesToTags(service_key, file.GetStatusesToTags(service_key)));
    } else {
        add(file.GetStatusesToTags(service_key));
    }
}

std::shared_ptr<const SelectionTagCounter::Rows> SelectionTagCounter::MakeRows() const {
    auto shown_counts = [this](StatusCounts counts) {
        for (size_t status = 0; status < counts.size(); ++status) {
            if (!settings_.show[status]) counts[status] = 0;
        }
        return counts;
    };

    std::vector<const decltype(counts_)::value_type*> entries;
    std::vector<CountedTag> tags;
    for (const auto& entry : counts_) {
        const StatusCounts counts = shown_counts(entry.second);
        const int64_t total = std::accumulate(counts.begin(), counts.end(), int64_t{0});
        if (total == 0) continue;
        entries.push_back(&entry);
        tags.push_back({entry.first.view(), total});
    }

    auto rows = std::make_shared<Rows>();
    rows->tags.reserve(tags.size());
    rows->counts.reserve(tags.size());
    for (size_t index : GetTagSortOrder(settings_.sort, tags)) {
        rows->tags.emplace_back(entries[index]->first);
        rows->counts.push_back(shown_counts(entries[index]->second));
    }
    return rows;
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
