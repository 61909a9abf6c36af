#include "client/gui/manage/tags/MappingsEditor.h"

#include <algorithm>
#include <map>
#include <ranges>
#include <unordered_map>
#include <unordered_set>

#include <fmt/format.h>

#include "client/core/commands/ContentUpdateTools.h"
#include "client/core/tag_rules/TagParentsManager.h"
#include "client/core/tag_rules/TagSiblingsManager.h"
#include "client/core/tags/TagChanges.h"
#include "client/core/tags/TagDisplay.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Tags.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

constexpr size_t MAX_TAGS_IN_TOOLTIP = 25;
constexpr size_t MAX_TAGS_IN_QUESTION = 10;

struct EntryAction {
    ContentUpdateAction action;
    const char* verb;
    bool is_local;
    bool adds;
};

constexpr EntryAction ENTRY_ACTIONS[] = {
    {CONTENT_UPDATE_ADD, "add", true, true},
    {CONTENT_UPDATE_DELETE, "delete", true, false},
    {CONTENT_UPDATE_PEND, "pend", false, true},
    {CONTENT_UPDATE_RESCIND_PEND, "rescind pend", false, false},
    {CONTENT_UPDATE_PETITION, "petition", false, false},
    {CONTENT_UPDATE_RESCIND_PETITION, "rescind petition", false, true},
};

using TagsToHashes = std::map<std::string, Hashes>;

// Calls act(tag) for each of the entered tags that the action would change on a file. Only adding and pending look at
// every entered tag, so that removing all tags of many files takes time in proportion to their mappings.
template <class Act>
void ForEachAffectedTag(const StatusesToTags& file, ContentUpdateAction action,
                        const std::unordered_set<std::string_view>& entered, const Act& act) {
    const auto for_each_with = [&](ContentStatus status, const TagSet& except = {}) {
        for (const TagText& tag : file[status]) {
            if (entered.contains(tag.view()) && !except.contains(tag)) act(tag.view());
        }
    };
    switch (action) {
        case CONTENT_UPDATE_DELETE:
            return for_each_with(CONTENT_STATUS_CURRENT);
        case CONTENT_UPDATE_RESCIND_PEND:
            return for_each_with(CONTENT_STATUS_PENDING);
        case CONTENT_UPDATE_PETITION:
            return for_each_with(CONTENT_STATUS_CURRENT, file[CONTENT_STATUS_PETITIONED]);
        case CONTENT_UPDATE_RESCIND_PETITION:
            return for_each_with(CONTENT_STATUS_PETITIONED);
        default:
            for (std::string_view tag : entered) {
                if (WouldChangeTag(file, action, tag)) act(tag);
            }
    }
}

// "REMOVE: a (3), b (1)" after an empty line, or nothing without tags.
std::string SummariseCounts(std::string_view heading, const std::map<std::string, int64_t>& counts) {
    if (counts.empty()) return {};
    std::vector<std::string> tags;
    for (const auto& [tag, count] : counts) tags.push_back(tag);
    SortTags(SORT_BY_INCIDENCE_DESC, tags, &counts);
    tags.resize(std::min(tags.size(), MAX_TAGS_IN_QUESTION));
    for (std::string& tag : tags) tag = fmt::format("{} ({})", tag, ToHumanInt(counts.at(tag)));
    if (counts.size() > tags.size()) tags.emplace_back("and more");
    return fmt::format("\n\n{}: {}", heading, JoinTexts(tags, ", "));
}

}  // namespace

std::vector<MediaPtr> DuplicateFiles(const std::vector<MediaPtr>& media) {
    std::vector<MediaPtr> files;
    for (const MediaSingletonPtr& file : FlattenMedia(media)) files.push_back(file->Duplicate());
    return files;
}

std::string GetRemoveTagsQuestion(const std::vector<std::string>& tags) {
    return tags.size() < MAX_TAGS_IN_QUESTION
               ? fmt::format("Are you sure you want to remove these tags:\n\n{}", JoinTexts(tags, "\n"))
               : fmt::format("Are you sure you want to remove these {} tags?", ToHumanInt(std::ssize(tags)));
}

// ---- TagEntryChoice

std::string TagEntryChoice::GetLabel() const {
    const char* verb = std::ranges::find(ENTRY_ACTIONS, action, &EntryAction::action)->verb;
    if (rows.size() > 1) return fmt::format("{} {} tags", verb, ToHumanInt(std::ssize(rows)));
    return fmt::format("{} \"{}\" for {}", verb, rows[0].tag, ToHumanCount(std::ssize(rows[0].hashes), "file"));
}

std::string TagEntryChoice::GetToolTip() const {
    std::vector<std::string> lines;
    for (size_t i = 0; i < std::min(rows.size(), MAX_TAGS_IN_TOOLTIP); ++i)
        lines.push_back(fmt::format("{} - {}", rows[i].tag, ToHumanCount(std::ssize(rows[i].hashes), "file")));
    if (const int64_t others = std::ssize(rows) - std::ssize(lines); others > 0)
        lines.push_back(fmt::format("and {}", ToHumanCount(others, "other")));
    return JoinTexts(lines, "\n");
}

std::string TagEntryChoice::GetReasonQuestion() const {
    return fmt::format("Enter a reason for {} to be removed. A janitor will review your petition.",
                       rows.size() == 1 ? fmt::format("\"{}\"", rows[0].tag)
                                        : fmt::format("the {} tags", ToHumanInt(std::ssize(rows))));
}

void AppendChanges(std::vector<std::vector<ContentUpdate>>& groups, std::vector<ContentUpdate> group) {
    std::unordered_multimap<std::string, ContentUpdate*> earlier_updates;  // by tag
    for (std::vector<ContentUpdate>& updates : groups) {
        for (ContentUpdate& update : updates) earlier_updates.emplace(update.GetRow<MappingRow>().tag, &update);
    }
    const auto drop = [](ContentUpdate& update, const Hashes& hashes) {
        MappingRow row = update.GetRow<MappingRow>();
        std::erase_if(row.hashes, [&](const Hash& hash) { return hashes.contains(hash); });
        update = {update.GetDataType(), update.GetAction(), std::move(row), update.GetReason()};
    };
    for (ContentUpdate& update : group) {
        const std::string tag = update.GetRow<MappingRow>().tag;
        const auto [begin, end] = earlier_updates.equal_range(tag);
        for (const bool takes_back : {true, false}) {  // two entered tags may bring the same parent
            for (ContentUpdate* earlier : std::ranges::subrange(begin, end) | std::views::values) {
                const std::optional<ContentUpdateAction> action =
                    takes_back ? GetInverseAction(CONTENT_TYPE_MAPPINGS, earlier->GetAction()) : earlier->GetAction();
                if (action != update.GetAction()) continue;
                const Hashes hashes = earlier->GetRow<MappingRow>().hashes;
                if (takes_back) drop(*earlier, update.GetRow<MappingRow>().hashes);
                drop(update, hashes);
            }
        }
        earlier_updates.emplace(tag, &update);
    }
    groups.push_back(std::move(group));
    for (std::vector<ContentUpdate>& updates : groups)
        std::erase_if(updates, [](const ContentUpdate& update) { return update.GetRow<MappingRow>().hashes.empty(); });
    std::erase_if(groups, [](const std::vector<ContentUpdate>& updates) { return updates.empty(); });
}

// ---- MappingsEditor

MappingsEditor::MappingsEditor(KnownService service, const TagSiblingsManager& siblings,
                               const TagParentsManager& parents)
    : service_(std::move(service)), siblings_(siblings), parents_(parents) {}

void MappingsEditor::SetFiles(std::vector<MediaPtr> files) {
    files_ = std::move(files);
    records_.clear();
    for (const MediaPtr& file : files_) records_.push_back(file->GetDisplayMedia().GetMediaResult());
    std::ranges::sort(records_, {}, &MediaResult::GetHash);
}

MappingsEditor::Tags MappingsEditor::GetCurrentAndPendingTags() const {
    Tags tags;
    for (const MediaResultPtr& record : records_) {
        for (const TagText& tag : record->GetTagsManager()->GetCurrentAndPending(service_.key)) tags.insert(tag.str());
    }
    return tags;
}

std::vector<TagEntryChoice> MappingsEditor::GetChoices(const Tags& tags, TagEntryMode mode) const {
    const Tags clean_tags = CleanTags(tags);
    const std::unordered_set<std::string_view> entered(clean_tags.begin(), clean_tags.end());
    std::vector<TagEntryChoice> choices;
    for (const EntryAction& candidate : ENTRY_ACTIONS) {
        if (candidate.is_local != IsLocal()) continue;
        if (mode == (candidate.adds ? TagEntryMode::ONLY_REMOVE : TagEntryMode::ONLY_ADD)) continue;

        TagsToHashes affected;
        for (const MediaResultPtr& record : records_) {
            const TagsManager::Ptr file = record->GetTagsManager();
            ForEachAffectedTag(file->GetStatusesToTags(service_.key), candidate.action, entered,
                               [&](std::string_view tag) {
                                   Hashes& hashes = affected[std::string(tag)];
                                   hashes.insert(hashes.end(), record->GetHash());
                               });
        }
        if (affected.empty()) continue;
        choices.push_back({candidate.action, {}});
        for (auto& [tag, hashes] : affected) choices.back().rows.push_back({tag, std::move(hashes)});
    }
    return choices;
}

MappingsEditor::Entry MappingsEditor::MakeEntry(const TagEntryChoice& choice, const EntryOptions& options) const {
    Entry entry;
    std::map<std::string, std::set<Hash>> appended;  // by tag
    // A file may have the sibling or the parent of a tag that it lacks, and two tags may share one.
    const auto append = [&](MappingRow row) {
        std::erase_if(row.hashes, [&](const Hash& hash) {
            const auto record = std::ranges::lower_bound(records_, hash, {}, &MediaResult::GetHash);
            const bool changes =
                record == records_.end() || (*record)->GetHash() != hash ||
                WouldChangeTag((*record)->GetTagsManager()->GetStatusesToTags(service_.key), choice.action, row.tag);
            return !changes || !appended[row.tag].insert(hash).second;
        });
        if (!row.hashes.empty())
            entry.updates.emplace_back(CONTENT_TYPE_MAPPINGS, choice.action, std::move(row), options.reason);
    };
    for (MappingRow row : choice.rows) {
        if (choice.action == CONTENT_UPDATE_ADD || choice.action == CONTENT_UPDATE_PEND) {
            const std::string ideal = siblings_.CollapseTag(service_.key, row.tag);
            if (options.replace_siblings) row.tag = ideal;
            entry.recent_tags.push_back(row.tag);
            if (options.add_parents) {
                for (const TagText& parent : GetParents(ideal)) append({parent.str(), row.hashes});
            }
        }
        append(std::move(row));
    }
    return entry;
}

std::vector<TagText> MappingsEditor::GetParents(const std::string& tag) const {
    return parents_.GetParents(service_.key, siblings_.CollapseTag(service_.key, tag));
}

TagReplacement MappingsEditor::MakeReplacement(const ServiceKey& rules_service_key) const {
    TagsToHashes wrong_current, wrong_pending, missing;
    for (const MediaResultPtr& record : records_) {
        const TagsManager::Ptr manager = record->GetTagsManager();
        const StatusesToTags& file = manager->GetStatusesToTags(service_.key);
        const TagSet present = manager->GetCurrentAndPending(service_.key);
        const TagSet correct =
            parents_.ExpandTags(rules_service_key, siblings_.CollapseTags(rules_service_key, present, true), true);
        for (const TagText& tag : present) {
            if (correct.contains(tag) || file[CONTENT_STATUS_PETITIONED].contains(tag)) continue;
            (file[CONTENT_STATUS_PENDING].contains(tag) ? wrong_pending : wrong_current)[tag.str()].insert(
                record->GetHash());
        }
        for (const TagText& tag : correct) {
            if (!present.contains(tag)) missing[tag.str()].insert(record->GetHash());
        }
    }

    TagReplacement replacement;
    std::optional<std::string> reason;
    if (!IsLocal()) reason = "automatic sibling/parent replace from manage tags";
    std::map<std::string, int64_t> removed, added;
    const auto append = [&](TagsToHashes& rows, ContentUpdateAction action, std::map<std::string, int64_t>& counts) {
        for (auto& [tag, hashes] : rows) {
            counts[tag] += std::ssize(hashes);
            replacement.updates.emplace_back(CONTENT_TYPE_MAPPINGS, action, MappingRow{tag, std::move(hashes)}, reason);
        }
    };
    append(wrong_current, IsLocal() ? CONTENT_UPDATE_DELETE : CONTENT_UPDATE_PETITION, removed);
    append(wrong_pending, CONTENT_UPDATE_RESCIND_PEND, removed);
    append(missing, IsLocal() ? CONTENT_UPDATE_ADD : CONTENT_UPDATE_PEND, added);
    replacement.summary = fmt::format("The following changes will be made:{}{}", SummariseCounts("REMOVE", removed),
                                      SummariseCounts("ADD", added));
    return replacement;
}

bool MappingsEditor::Apply(const std::vector<ContentUpdate>& updates) {
    bool touched = false;
    for (const ContentUpdate& update : updates) {
        const auto* row = std::get_if<MappingRow>(&update.GetRow());
        if (!row) continue;
        for (const Hash& hash : row->hashes) {
            for (const MediaResultPtr& record : std::ranges::equal_range(records_, hash, {}, &MediaResult::GetHash)) {
                record->ProcessContentUpdate(service_.key, update);
                touched = true;
            }
        }
    }
    return touched;
}

}  // namespace tarvel::client
