#include "client/gui/editors/importing/SubscriptionTexts.h"

#include <fmt/format.h>

#include "client/gui/editors/importing/SeedCells.h"
#include "client/media/db_actions/FileActions.h"
#include "client/media/results/MediaResult.h"
#include "foundation/base/Clock.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Text.h"
#include "foundation/runtime/database/TarvelDB.h"

namespace tarvel::client {

namespace {

// Of something that has happened. A time in the future says only that the system's clock was ahead.
ListCell GetTimeOrTextCell(int64_t time, const char* never_text = "n/a") {
    if (time > GetNow()) return {"n/a", 0};
    return {time == 0 ? never_text : TimestampToPrettyTimeDelta(time), time};
}

std::string GetDurationText(int64_t seconds) {
    return TimeDeltaToPrettyTimeDelta(static_cast<double>(seconds));
}

std::string GetRetryText(const Subscription::Settings& settings, std::string_view separator) {
    return fmt::format("delayed--retrying {}{}because: {}",
                       TimestampToPrettyTimeDelta(settings.no_work_until, "now", 0), separator,
                       settings.no_work_until_reason);
}

ListCell GetQueryStatusCell(const std::vector<SubscriptionQueryPtr>& queries) {
    int64_t num_dead = 0;
    int64_t num_paused = 0;
    for (const SubscriptionQueryPtr& query : queries) {
        if (query->IsDead()) {
            ++num_dead;
        } else if (query->IsPaused()) {
            ++num_paused;
        }
    }
    std::string text = fmt::format("{} working", ToHumanInt(std::ssize(queries) - num_dead - num_paused));
    if (num_paused > 0) text += fmt::format(", {} paused", ToHumanInt(num_paused));
    if (num_dead > 0) text += fmt::format(", {} dead", ToHumanInt(num_dead));
    return {queries.empty() ? "no queries" : text, std::tuple(queries.size(), num_paused, num_dead)};
}

// Why checks failed, or nothing.
std::string GetFailuresText(const std::vector<SubscriptionQueryPtr>& queries) {
    std::string first;
    int64_t num_failures = 0;
    for (const SubscriptionQueryPtr& query : queries) {
        const std::string problem = query->GetProblem();
        if (!problem.empty() && ++num_failures == 1) first = fmt::format("{}: {}", query->GetHumanName(), problem);
    }
    if (num_failures <= 1) return num_failures == 0 ? "" : fmt::format("check failed - {}", first);
    return fmt::format("{} checks failed - {}", ToHumanInt(num_failures), first);
}

ListCell GetDelayCell(const Subscription& subscription) {
    const Subscription::Settings& settings = subscription.ToTuple();
    if (!TimeHasPassed(settings.no_work_until)) {
        return {GetRetryText(settings, " - "), GetTimeDeltaUntilTime(settings.no_work_until)};
    }
    if (std::string failures = GetFailuresText(subscription.GetQueries()); !failures.empty()) return {failures, 1};
    const auto [least, most] = subscription.GetBandwidthWaitingEstimateMinMax();
    if (most == 0) return {"", 0};
    if (least == 0) return {fmt::format("bandwidth: some ok, some up to {}", GetDurationText(most)), most};
    if (least == most) return {fmt::format("bandwidth: up to {}", GetDurationText(most)), most};
    return {fmt::format("bandwidth: from {} to {}", GetDurationText(least), GetDurationText(most)), most};
}

}  // namespace

ListRow GetSubscriptionRow(const Subscription& subscription) {
    int64_t last_new_file_time = 0;
    int64_t last_checked = 0;
    std::vector<FileSeedCachePtr> caches;
    for (const SubscriptionQueryPtr& query : subscription.GetQueries()) {
        last_new_file_time = std::max(last_new_file_time, query->GetLatestAddedTime());
        last_checked = std::max(last_checked, query->GetLastChecked());
        caches.push_back(query->GetFileSeedCache());
    }
    const FileSeedCacheStatus items = GenerateFileSeedCachesStatus(caches);
    return {subscription.GetName(),
            subscription.GetGUGKeyAndName().second,
            GetQueryStatusCell(subscription.GetQueries()),
            GetTimeOrTextCell(last_new_file_time),
            GetTimeOrTextCell(last_checked),
            GetDelayCell(subscription),
            {items.simple_status, std::pair(GetFractionDone(items), items.value_range)},
            GetFlagCell(subscription.ToTuple().paused)};
}

ListRow GetSubscriptionQueryRow(const Subscription& subscription, const SubscriptionQuery& query) {
    const SubscriptionQuery::State& state = query.ToTuple();
    const FileSeedCache& cache = *query.GetFileSeedCache();
    const CheckerOptions& checker = *subscription.ToTuple().checker_options;
    const CheckerOptions::Velocity velocity = checker.GetRawCurrentVelocity(cache, state.last_check_time);
    const int64_t wait = subscription.GetBandwidthWaitingEstimate(query);
    const std::string problem = query.GetProblem();
    const std::string bandwidth = wait == 0 ? "" : fmt::format("bandwidth: {}", GetDurationText(wait));
    return {query.GetHumanName(),
            GetFlagCell(state.paused),
            {state.status == CHECKER_STATUS_OK ? "ok" : "dead", state.status},
            GetTimeOrTextCell(query.GetLatestAddedTime()),
            GetTimeOrTextCell(state.last_check_time, "(initial check has not yet occurred)"),
            {query.GetNextCheckStatusString(), state.next_check_time},
            {checker.GetPrettyCurrentVelocity(cache, state.last_check_time, true),
             std::pair(velocity.files, velocity.seconds)},
            {problem.empty() ? bandwidth : fmt::format("check failed: {}", problem), wait},
            GetItemsCell(cache.GetStatus())};
}

std::string GetSubscriptionDelayText(const Subscription& subscription) {
    const Subscription::Settings& settings = subscription.ToTuple();
    if (!TimeHasPassed(settings.no_work_until)) return GetRetryText(settings, " ");
    const std::string failures = GetFailuresText(subscription.GetQueries());
    return failures.empty() ? "no recent errors" : failures;
}

std::string DescribeQuerySettings(const SubscriptionQuery& query) {
    SubscriptionQuery settings = query;
    settings.SetQueryAndSeeds(query.GetQueryText(), std::make_shared<FileSeedCache>(),
                              std::make_shared<GallerySeedLog>());
    const FileSeedCache& cache = *query.GetFileSeedCache();
    const GallerySeedLog& log = *query.GetGallerySeedLog();
    return settings.DumpToString() + DumpJson(ToJsonList(cache.GetFileSeedCacheKey(), cache.GetStatusGenerationTime(),
                                                         log.GetGallerySeedLogKey(), log.GetStatusGenerationTime()));
}

std::string DescribeSubscriptionSettings(const Subscription& subscription) {
    Subscription::Settings settings = subscription.ToTuple();
    std::vector<std::string> texts;
    for (const SubscriptionQueryPtr& query : settings.queries) texts.push_back(DescribeQuerySettings(*query));
    std::ranges::sort(texts);
    settings.queries.clear();
    Subscription without_queries = subscription;
    without_queries.SetTuple(std::move(settings));
    texts.push_back(without_queries.DumpToString());
    return JoinTexts(texts, "\n");
}

std::string ReadQueryQualityInfo(TarvelDB& db, const std::string& name, const FileSeedCache& cache) {
    int64_t num_inbox = 0;
    int64_t num_archived = 0;
    int64_t num_deleted = 0;
    const std::vector<Hash> hashes = cache.GetHashes();
    const std::set<Hash> distinct(hashes.begin(), hashes.end());
    for (const auto& file : db.Read(action::media_results, std::vector(distinct.begin(), distinct.end()), false)) {
        const auto locations = file->GetLocationsManager();
        if (!locations->IsLocal() || locations->IsTrashed()) {
            ++num_deleted;
        } else {
            ++(file->GetInbox() ? num_inbox : num_archived);
        }
    }
    std::string line = fmt::format("{}: inbox {} | archive {} | deleted {}", name, ToHumanInt(num_inbox),
                                   ToHumanInt(num_archived), ToHumanInt(num_deleted));
    if (const int64_t num_judged = num_archived + num_deleted; num_judged > 0) {
        line += fmt::format(" | good {}", ConvertFloatToPercentage(static_cast<double>(num_archived) /
                                                                   static_cast<double>(num_judged)));
    }
    return line;
}

PastedQueries::PastedQueries(std::string_view text, const std::set<std::string>& listed_texts) {
    for (const std::string& line : DeserialiseNewlinedTexts(text)) {
        (listed_texts.contains(line) ? present : added).insert(line);
    }
}

std::string PastedQueries::GetMessage() const {
    if (present.empty()) return "";
    std::string message = fmt::format(
        "The queries:\n\n{}\n\nWere already in the subscription, so they need not be added.", JoinTexts(present, "\n"));
    if (!added.empty()) {
        message += fmt::format("\n\nThe queries:\n\n{}\n\nWere new and will be added.", JoinTexts(added, "\n"));
    }
    return message;
}

}  // namespace tarvel::client
