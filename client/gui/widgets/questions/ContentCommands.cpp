#include "client/gui/widgets/questions/ContentCommands.h"

#include <algorithm>
#include <map>
#include <set>

#include <fmt/format.h>

#include "client/core/display/Ratings.h"
#include "client/core/services/ServicesManager.h"
#include "client/core/tag_rules/TagParentsManager.h"
#include "client/core/tag_rules/TagSiblingsManager.h"
#include "client/core/tags/TagChanges.h"
#include "client/gui/widgets/questions/Questions.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "foundation/base/text/HumanTexts.h"

namespace tarvel::client {

namespace {

using Files = std::vector<MediaSingletonPtr>;
using Updates = std::vector<ContentUpdate>;

Hashes GetHashes(const Files& files) {
    Hashes hashes;
    for (const auto& file : files) hashes.insert(file->GetHash());
    return hashes;
}

// The first action that changes a file is the one that the user means. Only flipping removes tags.
Updates GetTagUpdates(const ApplicationCommand::Content& command, ServiceType service_type, const Files& files,
                      const std::function<std::vector<std::string>(const std::string&)>& get_parents,
                      const std::function<std::optional<std::string>()>& ask_reason) {
    const auto get_row = [&](ContentUpdateAction action, const std::string& tag) {
        MappingRow row{tag, {}};
        for (const auto& file : files) {
            const auto tags = file->GetTagsManager();
            if (WouldChangeTag(tags->GetStatusesToTags(command.service_key), action, tag))
                row.hashes.insert(file->GetHash());
        }
        return row;
    };
    std::vector<ContentUpdateAction> actions{CONTENT_UPDATE_RESCIND_PETITION, CONTENT_UPDATE_PEND};
    std::vector<ContentUpdateAction> removals{CONTENT_UPDATE_RESCIND_PEND, CONTENT_UPDATE_PETITION};
    if (service_type == LOCAL_TAG) {
        actions = {CONTENT_UPDATE_ADD};
        removals = {CONTENT_UPDATE_DELETE};
    }
    if (command.action == CONTENT_UPDATE_FLIP) actions.insert(actions.end(), removals.begin(), removals.end());

    const auto tag = FromJson<std::string>(command.value);
    for (const ContentUpdateAction action : actions) {
        MappingRow row = get_row(action, tag);
        if (row.hashes.empty()) continue;
        std::optional<std::string> reason;
        if (action == CONTENT_UPDATE_PETITION && !(reason = ask_reason())) return {};
        Updates updates{{CONTENT_TYPE_MAPPINGS, action, std::move(row), std::move(reason)}};
        if (action == CONTENT_UPDATE_ADD || action == CONTENT_UPDATE_PEND) {
            for (const std::string& parent : get_parents(tag)) {
                MappingRow parent_row = get_row(action, parent);
                if (!parent_row.hashes.empty())
                    updates.emplace_back(CONTENT_TYPE_MAPPINGS, action, std::move(parent_row));
            }
        }
        return updates;
    }
    return {};
}

Updates GetSetRatingUpdates(const ApplicationCommand::Content& command, const Files& files) {
    auto rating = FromJson<std::optional<double>>(command.value);
    const bool all_have_it = std::ranges::all_of(
        files, [&](const auto& file) { return file->GetRatingsManager()->GetRating(command.service_key) == rating; });
    if (all_have_it && command.action == CONTENT_UPDATE_FLIP) rating = std::nullopt;
    return {{CONTENT_TYPE_RATINGS, CONTENT_UPDATE_ADD, RatingRow{rating, GetHashes(files)}}};
}

// Steps by whole stars, so that the result equals that of a click on the same star.
double StepRating(std::optional<double> rating, int direction, const KnownService& service) {
    int stars = direction > 0 ? 0 : service.num_stars;
    if (rating) stars = GetNumStarsOn(*rating, service.num_stars, service.allow_zero) + direction;
    return GetRatingFromStars(stars, service.num_stars, service.allow_zero);
}

Updates GetStepRatingUpdates(const ApplicationCommand::Content& command, const KnownService& service,
                             const Files& files) {
    std::map<double, Hashes> ratings_to_hashes;
    for (const auto& file : files) {
        const auto old_rating = file->GetRatingsManager()->GetRating(service.key);
        const double rating = StepRating(old_rating, command.action == CONTENT_UPDATE_INCREMENT ? 1 : -1, service);
        if (rating != old_rating) ratings_to_hashes[rating].insert(file->GetHash());
    }
    Updates updates;
    for (const auto& [rating, hashes] : ratings_to_hashes)
        updates.emplace_back(CONTENT_TYPE_RATINGS, CONTENT_UPDATE_ADD, RatingRow{rating, hashes});
    return updates;
}

// The files as the user's earlier changes will leave them.
Files GetFilesWithUnwrittenChanges(const GUIContext& context, Files files) {
    const auto unwritten = context.GetUnwrittenContentUpdates();
    if (unwritten.empty()) return files;
    std::vector<MediaResultPtr> results;
    for (MediaSingletonPtr& file : files) {
        file = file->Duplicate();
        results.push_back(file->GetMediaResult());
    }
    for (const auto& updates : unwritten) ApplyUnwrittenUpdates(results, *updates);
    return files;
}

}  // namespace

std::optional<std::vector<ContentUpdate>> GetContentCommandUpdates(
    const ApplicationCommand::Content& command, const KnownService& service,
    const std::vector<MediaSingletonPtr>& files,
    const std::function<std::vector<std::string>(const std::string& tag)>& get_parents,
    const std::function<std::optional<std::string>()>& ask_reason) {
    if (Contains(TAG_SERVICES, service.type))
        return GetTagUpdates(command, service.type, files, get_parents, ask_reason);
    if (service.type != LOCAL_RATING_LIKE && service.type != LOCAL_RATING_NUMERICAL) return std::nullopt;
    if (files.empty()) return Updates{};
    if (command.action == CONTENT_UPDATE_SET || command.action == CONTENT_UPDATE_FLIP)
        return GetSetRatingUpdates(command, files);
    const bool is_step = command.action == CONTENT_UPDATE_INCREMENT || command.action == CONTENT_UPDATE_DECREMENT;
    return is_step && service.type == LOCAL_RATING_NUMERICAL ? GetStepRatingUpdates(command, service, files)
                                                             : Updates{};
}

bool ApplyContentApplicationCommandToMedia(wxWindow* parent, GUIContext& context, const ApplicationCommand& command,
                                           const std::vector<MediaPtr>& media) {
    if (command.GetCommandType() != APPLICATION_COMMAND_TYPE_CONTENT) return false;
    const auto content = std::get<ApplicationCommand::Content>(command.GetData());
    const auto service = context.services().FindKnownService(content.service_key);
    if (!service) return false;

    auto get_parents = [&](const std::string& tag) {
        std::vector<std::string> parents;
        const std::string ideal = context.tag_siblings().CollapseTag(service->key, tag);  // only this has parents
        for (const TagText& text : context.tag_parents().GetParents(service->key, ideal)) parents.push_back(text.str());
        return parents;
    };
    auto ask_reason = [&] {
        return EnterText(parent, "Enter a reason for this tag to be removed. A janitor will review your petition.");
    };
    Files files = FlattenMedia(media);
    const bool is_step = content.action == CONTENT_UPDATE_INCREMENT || content.action == CONTENT_UPDATE_DECREMENT;
    // Three quick steps are three stars, however busy the database is. All else answers what the user sees.
    if (is_step) files = GetFilesWithUnwrittenChanges(context, std::move(files));
    const auto updates = GetContentCommandUpdates(content, *service, files, get_parents, ask_reason);
    if (!updates) return false;
    if (!updates->empty() && (is_step || ConfirmRatings(parent, files, {{service->key, *updates}})))
        context.WriteContentUpdates({{service->key, *updates}});
    return true;
}

bool ConfirmRatings(wxWindow* parent, const std::vector<MediaSingletonPtr>& files,
                    const ServiceKeysToContentUpdates& ratings) {
    Hashes replaced;
    for (const auto& [service_key, updates] : ratings) {
        for (const ContentUpdate& update : updates) {
            const auto* row = std::get_if<RatingRow>(&update.GetRow());
            if (!row) continue;
            std::set<std::optional<double>> old_ratings;
            Hashes rated;
            for (const auto& file : files) {
                const auto old_rating = file->GetRatingsManager()->GetRating(service_key);
                old_ratings.insert(old_rating);
                if (old_rating && old_rating != row->rating) rated.insert(file->GetHash());
            }
            if (old_ratings.size() > 1) replaced.merge(rated);
        }
    }
    if (replaced.empty()) return true;
    const std::string question =
        replaced.size() == 1 ? "Replace the rating of 1 file?"
                             : fmt::format("Replace the ratings of {} files?", ToHumanInt(std::ssize(replaced)));
    return Confirm(parent, question, {.focus_no = true});
}

}  // namespace tarvel::client
