#include "client/gui/pages/commands/DuplicateCommands.h"

#include <algorithm>
#include <set>

#include <fmt/format.h>

#include "client/core/jobs/JobKey.h"
#include "client/core/options/ClientOptions.h"
#include "client/core/services/ServicesManager.h"
#include "client/gui/pages/commands/DuplicateTopics.h"
#include "client/gui/pages/commands/FileCommands.h"
#include "client/gui/pages/commands/MergeOptionsDialogs.h"
#include "client/gui/widgets/questions/Questions.h"
#include "client/gui/widgets/windows/DesktopDialogs.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "client/gui/widgets/windows/MainWindow.h"
#include "client/media/db_actions/DuplicateActions.h"
#include "client/media/duplicates/MergeDuplicates.h"
#include "foundation/base/ScopeExit.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/runtime/database/WriteInTurn.h"
#include "foundation/runtime/threads/Publisher.h"
#include "foundation/runtime/threads/Workers.h"

namespace tarvel::client {

namespace {

using OptionsPtr = std::shared_ptr<const DuplicateActionOptions>;

constexpr size_t MAX_PAIRS_WITHOUT_WARNING = 100;
constexpr size_t MAX_PAIRS_AT_ONCE = 10'000;  // the database needs a fraction of a second for them

size_t CountPairs(size_t num_files) {
    return num_files * (num_files - 1) / 2;
}

bool PairsFirstFileOnly(DuplicateType type) {
    return type == DUPLICATE_BETTER || type == DUPLICATE_SAME_QUALITY;
}

// Null when no metadata is merged.
OptionsPtr GetMergeOptions(const ClientOptions& options, DuplicateType type, const OptionsPtr& custom_options) {
    if (custom_options) return custom_options;
    return Contains(GetTypesWithMergeOptions(options), type) ? options.GetDuplicateActionOptions(type) : nullptr;
}

std::string GetWording(const ClientOptions& options, DuplicateType type, const OptionsPtr& custom_options) {
    if (type == DUPLICATE_POTENTIAL) return "queue all possible and valid pair combinations into the duplicate filter";
    const std::string apply = fmt::format("apply \"{}\"", duplicate_type_string_lookup[type]);
    if (!GetMergeOptions(options, type, custom_options)) return apply;
    return fmt::format("{} (with {} duplicate metadata merge options)", apply, custom_options ? "custom" : "default");
}

// What happens to the files' tags, or nothing. It stays so when the relationship is dissolved.
std::string DescribeTagMerge(const OptionsPtr& merge_options, size_t num_files) {
    if (!merge_options || merge_options->tag_actions.empty()) return {};
    const auto has = [&](ContentMergeAction action) {
        return std::ranges::count(merge_options->tag_actions, action, &DuplicateActionOptions::TagAction::action) > 0;
    };
    const auto count = static_cast<int64_t>(num_files);
    if (has(CONTENT_MERGE_ACTION_TWO_WAY_MERGE)) {
        return num_files == 2 ? "\n\nBoth files will get the tags of the other one."
                              : fmt::format("\n\nThe {} files will get each other's tags.", ToHumanInt(count));
    }
    return fmt::format("\n\nThe tags of the {} will be {} to it.",
                       num_files == 2 ? "other file" : fmt::format("{} others", ToHumanInt(count - 1)),
                       has(CONTENT_MERGE_ACTION_MOVE) ? "moved" : "copied");
}

bool Ask(wxWindow* parent, DuplicateType type, size_t num_files, const std::string& wording,
         const std::string& tag_merge) {
    const bool many = CountPairs(num_files) > MAX_PAIRS_WITHOUT_WARNING;
    if (many && type == DUPLICATE_FALSE_POSITIVE) {
        return Confirm(
            parent,
            "False positive records are complicated, and setting that relationship for many files at once "
            "is likely a mistake.\n\nAre you sure all of these files are all potential duplicates and that "
            "they are all false positive matches with each other? If not, I recommend you step back for now.",
            {.yes_label = "I know what I am doing", .no_label = "step back for now", .focus_no = true});
    }
    if (many && type == DUPLICATE_ALTERNATE) {
        return Confirm(
            parent,
            "Are you certain all these files are alternates with every other member of the selection, and "
            "that none are duplicates?\n\nIf some of them may be duplicates, I recommend you either deselect "
            "the possible duplicates and try again, or just leave this group to be processed in the normal "
            "duplicate filter." +
                tag_merge,
            {.yes_label = "they are all alternates",
             .no_label = "some may be duplicates",
             .focus_no = !tag_merge.empty()});
    }
    return Confirm(parent, fmt::format("Are you sure you want to {} for the selected files?{}", wording, tag_merge),
                   {.focus_no = !tag_merge.empty()});
}

// Pairs each file with each other one. Thousands of files have millions of pairs, so these are made and written piece
// by piece: others have their turn with the database, and the user can stop it.
void WriteManyPairs(TarvelDB& db, DuplicateType type, const std::vector<Hash>& hashes, JobKey& job_key) {
    bool stopped = false;
    ScopeExit remove([&] {
        if (!stopped) job_key.Delete();
    });
    const auto total = static_cast<int64_t>(CountPairs(hashes.size()));
    int64_t written = 0;
    std::vector<DuplicatePairDecision> piece;
    for (size_t i = 0; i < hashes.size(); ++i) {
        for (size_t j = i + 1; j < hashes.size(); ++j) {
            piece.push_back({type, hashes[i], hashes[j], nullptr});
            const int64_t position = written + std::ssize(piece);
            if (piece.size() < MAX_PAIRS_AT_ONCE && position < total) continue;

            const std::string progress = fmt::format("{} pairs", ConvertValueRangeToPrettyString(written, total));
            stopped = job_key.WaitIfNeeded();
            job_key.SetVariable(popup_text_1, stopped ? fmt::format("stopped after {}", progress) : progress);
            if (stopped) return;
            job_key.SetVariable(popup_gauge_1, {written, total});
            WriteInTurn(db, action::duplicate_pair_status, std::exchange(piece, {}));
            written = position;
        }
    }
}

// Many pairs that a worker still writes.
struct RunningWrite {
    std::string text;  // what the client does
    std::set<Hash> hashes;
    std::weak_ptr<JobKey> job;

    bool IsRunning() const {
        const JobKeyPtr running = job.lock();
        return running && !running->IsDone();
    }
};
std::vector<RunningWrite> running_writes;  // for the GUI thread only

void StartWritingManyPairs(GUIContext& context, DuplicateType type, std::vector<Hash> hashes) {
    const std::string title =
        fmt::format("setting {} files as {}", ToHumanInt(std::ssize(hashes)), duplicate_type_string_lookup[type]);
    const auto job_key = std::make_shared<JobKey>(JobKeyOptions{.pausable = true, .cancellable = true});
    job_key->SetVariable(popup_title, title);
    context.publisher().pub(topic::message, job_key);
    std::erase_if(running_writes, [](const RunningWrite& write) { return !write.IsRunning(); });
    const RunningWrite& write = running_writes.emplace_back(fmt::format("The client is still {}.", title),
                                                            std::set<Hash>(hashes.begin(), hashes.end()), job_key);
    MainWindow& window = *context.main_window();
    window.AddExitObjection(window.GetFrame(), [write] { return write.IsRunning() ? write.text : ""; });
    context.workers().CallToThreadLongRunning("set duplicates", [&context, type, hashes = std::move(hashes), job_key] {
        const ScopeExit refresh([&] { context.publisher().pub(topic::refresh_dupe_page_numbers); });
        WriteManyPairs(context.db(), type, hashes, *job_key);
    });
}

}  // namespace

bool SetDuplicates(wxWindow* parent, GUIContext& context, DuplicateType duplicate_type,
                   const std::vector<MediaResultPtr>& group, const OptionsPtr& custom_options) {
    return group.size() >= 2 &&
           Ask(parent, duplicate_type, group.size(), GetWording(context.options(), duplicate_type, custom_options),
               DescribeTagMerge(GetMergeOptions(context.options(), duplicate_type, custom_options), group.size())) &&
           WriteDuplicates(context, duplicate_type, group, custom_options);
}

bool CanTakeBackDuplicates(wxWindow* parent, const std::optional<std::vector<Hash>>& hashes) {
    const auto found = std::ranges::find_if(running_writes, [&](const RunningWrite& write) {
        const auto is_written = [&](const Hash& hash) { return write.hashes.contains(hash); };
        return write.IsRunning() && (!hashes || std::ranges::any_of(*hashes, is_written));
    });
    if (found == running_writes.end()) return true;
    ShowMessageBox(parent, found->text +
                               " That would go on, and set again what you take back now.\n\nPlease stop it in its "
                               "popup message, or wait until it has ended, and then try again.");
    return false;
}

bool WriteDuplicates(GUIContext& context, DuplicateType duplicate_type, const std::vector<MediaResultPtr>& group,
                     const OptionsPtr& custom_options) {
    if (group.size() < 2) return false;
    const OptionsPtr merge_options = GetMergeOptions(context.options(), duplicate_type, custom_options);
    const bool merges = merge_options && *merge_options != DuplicateActionOptions();
    if (!merges && !PairsFirstFileOnly(duplicate_type) && CountPairs(group.size()) > MAX_PAIRS_AT_ONCE) {
        StartWritingManyPairs(context, duplicate_type, GetHashList(group));
        return true;
    }
    const DuplicateDeletion deletion{.reason =
                                         fmt::format("Deleted from duplicate action on Media Page ({}).",
                                                     GetWording(context.options(), duplicate_type, custom_options))};
    std::vector<MediaResultPtr> merged;  // the files as the decisions so far leave them
    for (const MediaResultPtr& file : group) merged.push_back(file->Duplicate());
    std::vector<DuplicatePairDecision> decisions;
    const auto decide = [&](size_t i, size_t j) {
        DuplicatePairDecision decision{duplicate_type, group[i]->GetHash(), group[j]->GetHash(), nullptr};
        if (merge_options) {
            decision.updates = std::make_shared<const ServiceKeysToContentUpdates>(
                MergeDuplicates(*merge_options, *merged[i], *merged[j], deletion, context.services()));
            ApplyUnwrittenUpdates({merged[i], merged[j]}, *decision.updates);
        }
        decisions.push_back(std::move(decision));
    };
    const size_t num_first_files = PairsFirstFileOnly(duplicate_type) ? 1 : group.size();
    for (size_t i = 0; i < num_first_files; ++i) {
        for (size_t j = i + 1; j < group.size(); ++j) decide(i, j);
    }
    // By now the first file has the metadata of all, but each of the others only that of the files before it.
    if (merge_options && num_first_files == 1) {
        for (size_t j = 1; j + 1 < group.size(); ++j) decide(0, j);
    }
    context.db().Write(action::duplicate_pair_status, std::move(decisions));
    return true;
}

}  // namespace tarvel::client
