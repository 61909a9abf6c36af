#include "client/downloader/importers/Subscription.h"

#include <fmt/format.h>

#include "client/core/import_options/FileImportOptions.h"
#include "client/core/import_options/TagImportOptions.h"
#include "client/core/options/ClientOptions.h"
#include "client/core/options/LegacyOptions.h"
#include "client/downloader/domains/GalleryIdentifier.h"
#include "client/downloader/domains/NetworkBandwidthManager.h"
#include "client/downloader/importers/SubscriptionSync.h"
#include "client/downloader/network/NetworkEngine.h"
#include "client/downloader/seeds/FileSeed.h"
#include "foundation/base/Clock.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

Subscription::Subscription(std::string name, GUGKeyAndName gug_key_and_name) : Serialisable(std::move(name)) {
    settings_.gug_key_and_name = std::move(gug_key_and_name);
    settings_.checker_options = GetImportOptions().GetDefaultSubscriptionCheckerOptions();
    settings_.file_import_options = GetImportOptions().GetDefaultFileImportOptions("quiet");
    settings_.tag_import_options = MakeDefaultKindTagImportOptions();
    if (auto limit = GetImportLegacyOptions()->gallery_file_limit) {
        settings_.initial_file_limit = std::min(limit, settings_.initial_file_limit);
    }
}

void Subscription::Sync() {
    SubscriptionSync(*this).Run();
}

void Subscription::SetCheckerOptions(CheckerOptionsPtr options) {
    settings_.checker_options = std::move(options);
    for (const auto& query : GetQueries()) {
        // A fixed period would otherwise begin only after the check that the old options planned.
        query->state_.next_check_time = 0;
        query->UpdateNextCheckTime(*settings_.checker_options);
    }
}

bool Subscription::HasQuerySearchText(std::string_view text) const {
    return std::ranges::any_of(GetQueries(), [&](const auto& query) { return HasText(query->GetQueryText(), text); });
}

bool Subscription::CanCheckNow() const {
    return std::ranges::any_of(GetQueries(), &SubscriptionQuery::CanCheckNow);
}

void Subscription::CheckNow() {
    std::ranges::for_each(GetQueries(), &SubscriptionQuery::CheckNow);
    ScrubDelay();
}

bool Subscription::CanReset() const {
    return !std::ranges::all_of(GetQueries(), &SubscriptionQuery::IsInitialSync);
}

void Subscription::Reset() {
    std::ranges::for_each(GetQueries(), &SubscriptionQuery::Reset);
    ScrubDelay();
}

bool Subscription::CanRetryFailures() const {
    return std::ranges::any_of(GetQueries(), &SubscriptionQuery::CanRetryFailed);
}

void Subscription::RetryFailures() {
    std::ranges::for_each(GetQueries(), &SubscriptionQuery::RetryFailures);
}

bool Subscription::CanRetryIgnored() const {
    return std::ranges::any_of(GetQueries(), &SubscriptionQuery::CanRetryIgnored);
}

void Subscription::RetryIgnored() {
    std::ranges::for_each(GetQueries(), &SubscriptionQuery::RetryIgnored);
}

bool Subscription::CanScrubDelay() const {
    return !TimeHasPassed(settings_.no_work_until);
}

void Subscription::ScrubDelay() {
    settings_.no_work_until = 0;
    settings_.no_work_until_reason.clear();
}

void Subscription::ReviveDead() {
    for (const auto& query : GetQueries()) {
        if (query->IsDead()) query->CheckNow();
    }
}

SerialisablePtr Subscription::DuplicateForOthers() const {
    const SubscriptionPtr copy = Duplicate();
    copy->ScrubDelay();  // its reason is such a note, too
    for (const SubscriptionQueryPtr& query : copy->GetQueries()) {
        query->SetQueryAndSeeds(query->GetQueryText(), query->GetFileSeedCache(), std::make_shared<GallerySeedLog>());
        for (const FileSeedPtr& seed : query->GetFileSeedCache()->GetFileSeeds()) seed->RemovePrivateTexts();
    }
    return copy;
}

std::pair<std::vector<SubscriptionPtr>, std::vector<SubscriptionPtr>> Subscription::GetMergeable(
    const std::vector<SubscriptionPtr>& subscriptions) const {
    std::vector<SubscriptionPtr> mergeable, others;
    for (const SubscriptionPtr& other : subscriptions) {
        (other->GetGUGKeyAndName().second == GetGUGKeyAndName().second ? mergeable : others).push_back(other);
    }
    return {mergeable, others};
}

void Subscription::Merge(const std::vector<SubscriptionPtr>& subscriptions) {
    if (auto others = GetMergeable(subscriptions).second; !others.empty()) {
        throw TarvelException(
            fmt::format("{} was told to merge an unmergeable subscription, {}!", name_, others[0]->GetName()));
    }
    std::vector<SubscriptionQueryPtr> copies;
    for (const SubscriptionPtr& other : subscriptions) {
        for (const auto& query : other->GetQueries()) copies.push_back(query->Duplicate());
    }
    settings_.queries.insert(settings_.queries.end(), copies.begin(), copies.end());
}

std::vector<SubscriptionPtr> Subscription::Separate(
    const std::string& base_name, const std::optional<std::vector<SubscriptionQueryPtr>>& only_these_queries) {
    std::vector<SubscriptionQueryPtr> remaining;
    std::vector<SubscriptionPtr> separated;
    for (const SubscriptionQueryPtr& query : GetQueries()) {
        if (only_these_queries && std::ranges::count(*only_these_queries, query) == 0) {
            remaining.push_back(query);
            continue;
        }
        auto subscription = std::make_shared<Subscription>(*this);
        subscription->SetName(fmt::format("{}: {}", base_name, query->GetHumanName()));
        subscription->settings_.queries = {query->Duplicate()};
        separated.push_back(std::move(subscription));
    }
    settings_.queries = std::move(remaining);
    return separated;
}

std::string Subscription::GetNetworkJobSubscriptionKey(const SubscriptionQuery& query) const {
    return fmt::format("{}: {}", name_, query.GetHumanName());
}

NetworkJobFactory Subscription::GetNetworkJobFactory(const SubscriptionQuery& query) const {
    return [key = GetNetworkJobSubscriptionKey(query)](const std::string& url, NetworkJobArguments arguments) {
        auto job = std::make_shared<NetworkJobSubscription>(key, "GET", url, std::move(arguments));
        job->OverrideBandwidth(30);
        return job;
    };
}

NetworkContexts Subscription::GetExampleNetworkContexts(const SubscriptionQuery& query) const {
    if (FileSeedPtr seed = query.GetFileSeedCache()->GetNextFileSeed(STATUS_UNKNOWN)) {
        try {
            return GetNetworkJobFactory(query)(seed->GetData(), {})->GetNetworkContexts();
        } catch (const URLClassException&) {
            // The seed reports that when it works.
        }
    }
    return {NetworkContext(NETWORK_CONTEXT_SUBSCRIPTION, GetNetworkJobSubscriptionKey(query)), GLOBAL_NETWORK_CONTEXT};
}

int64_t Subscription::GetBandwidthWaitingEstimate(const SubscriptionQuery& query) const {
    const NetworkBandwidthManager& bandwidth = GetImportContext().engine.bandwidth_manager();
    return bandwidth.GetWaitingEstimateAndContext(GetExampleNetworkContexts(query)).first;
}

std::pair<int64_t, int64_t> Subscription::GetBandwidthWaitingEstimateMinMax() const {
    std::vector<int64_t> estimates;
    for (const auto& query : GetQueries()) estimates.push_back(GetBandwidthWaitingEstimate(*query));
    if (estimates.empty()) return {0, 0};
    return {std::ranges::min(estimates), std::ranges::max(estimates)};
}

JsonValue Subscription::GetSerialisableInfo() const {
    const Settings& s = settings_;
    const PresentationOptions& p = presentation_;
    return ToJsonList(s.gug_key_and_name, s.queries, s.checker_options, s.initial_file_limit, s.periodic_file_limit,
                      s.paused, s.file_import_options, s.tag_import_options, s.no_work_until, s.no_work_until_reason,
                      p.show_a_popup_while_working, p.publish_files_to_popup_button, p.publish_files_to_page,
                      p.publish_label_override, p.merge_query_publish_events);
}

void Subscription::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    Settings& s = settings_;
    PresentationOptions& p = presentation_;
    ReadJsonList(info, s.gug_key_and_name, s.queries, s.checker_options, s.initial_file_limit, s.periodic_file_limit,
                 s.paused, s.file_import_options, s.tag_import_options, s.no_work_until, s.no_work_until_reason,
                 p.show_a_popup_while_working, p.publish_files_to_popup_button, p.publish_files_to_page,
                 p.publish_label_override, p.merge_query_publish_events);
}

// Version 3: gallery identifier, stream identifiers, query, period, get the tags of known files, initial file limit,
// periodic file limit, paused, file import options, tag import options, last checked, check now, last error, no work
// until, its reason, file queue.
JsonValue Subscription::ConvertSingleQueryToList(StoredFields& old) {
    const int64_t period = FromJson<int32_t>(old[3]);
    const CheckerOptions checker_options(5, period / 5, period * 10, {1, period * 10});
    auto query = std::make_shared<SubscriptionQuery>(FromJson<std::string>(old[2]));
    query->file_seed_cache_ = FromJson<FileSeedCachePtr>(old[15]);
    query->state_.last_check_time = FromJson<int64_t>(old[10]);
    query->UpdateNextCheckTime(checker_options);
    return ToJsonList(old[0], old[1], std::vector{query}, checker_options.GetSerialisableTuple(), old[4], old[5],
                      old[6], old[7], old[8], old[9], old[13], old[14]);
}

std::pair<int, JsonValue> Subscription::UpdateSerialisableInfo(int version, JsonValue old_info) {
    StoredFields fields(std::move(old_info));
    switch (version) {
        case 1:
            fields.Insert(11, false);  // check now
            break;
        case 2:
            fields.Insert(13, 0);  // no work until, and the reason
            fields.Insert(14, "");
            break;
        case 3:
            return {4, ConvertSingleQueryToList(fields)};
        case 4:
            fields.Erase(4);  // whether to get the tags of known files
            break;
        case 5:
            fields.Append(true);  // to the popup button, to a page, and merged
            fields.Append(false);
            fields.Append(true);
            break;
        case 6:
            for (size_t limit : {4, 5}) {
                fields[limit] = std::min<int64_t>(FromJson<std::optional<int64_t>>(fields[limit]).value_or(1000), 1000);
            }
            break;
        case 7: {
            auto identifier = CreateFromSerialisableTuple<GalleryIdentifier>(fields[0]);
            fields[0] = ToJson(ConvertGalleryIdentifierToGUGKeyAndName(*identifier));
            fields.Erase(1);
            break;
        }
        case 8:
            fields.Insert(10, true);  // show a popup while working
            break;
        case 9:
            fields.Insert(13, nullptr);  // the label override
            break;
        default:
            return SerialisableBase::UpdateSerialisableInfo(version, {});
    }
    return fields.AsVersion(version + 1);
}

}  // namespace tarvel::client
