#include "client/downloader/seeds/GallerySeed.h"

#include <fmt/format.h>

#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/downloader/domains/URLTools.h"
#include "client/downloader/parsing/PageParser.h"
#include "client/downloader/seeds/FileSeed.h"
#include "client/downloader/seeds/GallerySeedLog.h"
#include "foundation/base/Clock.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

// One successful or failed attempt at the seed's page.
class GallerySeed::Visit {
public:
    Visit(State seed, GallerySeedLog& log, const Work& work)
        : seed_(std::move(seed)),
          log_(log),
          work_(work),
          seen_(work.gallery_urls_seen_before ? *work.gallery_urls_seen_before : *seed_.gallery_urls_seen) {}

    // Returns the seed's note.
    std::string Run(Result& result) {
        seen_.insert(seed_.url);
        const Page page = Fetch(result);
        if (auto title = GetTitleFromAllParseResults(page.results)) work_.title_hook(*title);

        FileSeeds file_seeds = ConvertAllParseResultsToFileSeeds(page.results, seed_.url, *work_.file_import_options);
        for (const FileSeedPtr& seed : file_seeds) seed->SetFixedServiceKeysToTags(seed_.fixed_service_keys_to_tags);
        const FileSeedsAdded added = work_.file_seeds_callable(file_seeds);
        result.num_urls_total = static_cast<int64_t>(file_seeds.size());
        result.num_urls_added = added.num_added;
        result.num_urls_already_in_file_seed_cache = added.num_already_in;
        result.stop_reason = added.stop_reason;

        std::string note = fmt::format("{} new urls found", ToHumanInt(added.num_added));
        if (added.num_already_in > 0) note += fmt::format(" ({} of page already in)", ToHumanInt(added.num_already_in));
        if (!added.can_search_for_more_files) note += fmt::format(" - {}", added.stop_reason);

        const bool wants_more = page.lists_only_pages || seed_.force_next_page_url_generation ||
                                (added.num_added > 0 && added.can_search_for_more_files);
        if (seed_.can_generate_more_pages && wants_more) note += AddNextPages(page, result);
        return note;
    }

private:
    struct Page {
        std::string url;  // that was fetched, which need not be the seed's
        bool lists_only_pages;
        AllParseResults results;
    };

    Page Fetch(Result& result) {
        const URLParseCapability capability = domains_.GetURLParseCapability(seed_.url);
        if (capability.url_type != URL_TYPE_GALLERY && capability.url_type != URL_TYPE_WATCHABLE) {
            throw VetoException("Did not recognise this as a gallery or watchable URL!");
        }
        if (!capability.can_parse) throw VetoException("Did not have a parser for this URL!");
        const auto [url_to_fetch, parser] = domains_.GetURLToFetchAndParser(seed_.url);

        work_.hooks.status_hook("downloading gallery page");
        NetworkJobPtr job = MakePageJob(work_.hooks, seed_.url, url_to_fetch, seed_.referral_url);
        job->SetGalleryToken(work_.gallery_token_name);
        job->OverrideBandwidth(PAGE_BANDWIDTH_OVERRIDE_DELAY);
        work_.hooks.RunNetworkJob(job);

        const std::string text = job->GetContentText();
        AllParseResults all_results;
        try {
            all_results = parser->Parse(
                {{"gallery_url", seed_.url}, {"url", url_to_fetch}, {"folder_url", job->GetFolderURL()}}, text);
        } catch (const VetoException&) {
            // Data that lists nothing is the end. A web page without files may as well ask for a login.
            result.is_over = seed_.page_number > 1 && !LooksLikeHTML(text);
            throw;
        }
        if (all_results.empty()) throw NoFilesException(NOTHING_FOUND);
        return {url_to_fetch, parser->CanOnlyGenerateGalleryURLs(), std::move(all_results)};
    }

    // Seeds for the valid ones of the URLs, without duplicates and without the page itself.
    GallerySeeds MakeCandidates(const std::vector<std::string>& urls, const Page& page) const {
        GallerySeeds candidates;
        std::set<std::string> taken{seed_.url, page.url};
        for (const std::string& url : urls) {
            try {
                auto candidate = std::make_shared<GallerySeed>(url);
                candidate->ContinueRun(seed_);
                if (taken.insert(candidate->GetURL()).second) candidates.push_back(std::move(candidate));
            } catch (const ParseException&) {
                // It is no URL.
            }
        }
        return candidates;
    }

    std::vector<std::string> ExtrapolateNextPage(const std::string& url) const {
        URLClassPtr url_class = domains_.GetURLClass(url);
        if (!url_class || !url_class->CanGenerateNextGalleryPage()) return {};
        return {url_class->GetNextGalleryPage(url)};
    }

    // Returns what the seed's note says about them.
    std::string AddNextPages(const Page& page, Result& result) {
        ParseResults results;
        for (const ParseResults& more : page.results) results.insert(results.end(), more.begin(), more.end());
        GallerySeeds next = MakeCandidates(GetURLsFromParseResults(results, {URL_TYPE_NEXT}, true), page);
        const char* phrase = "next gallery pages found";
        if (next.empty()) {
            phrase = "next gallery pages extrapolated from url class";
            std::vector<std::string> urls;
            try {
                urls = ExtrapolateNextPage(page.url);
            } catch (const std::exception&) {
                return fmt::format(" - Attempted to generate a next gallery page url, but failed!\n{}",
                                   DescribeError().trace);
            }
            next = MakeCandidates(urls, page);
        }
        if (next.empty()) return {};

        const auto num_seen = static_cast<int64_t>(
            std::erase_if(next, [&](const GallerySeedPtr& seed) { return !seen_.insert(seed->GetURL()).second; }));
        if (next.empty()) {
            return fmt::format(" - {} {}, but they had already been visited this run and were not added",
                               ToHumanInt(num_seen), phrase);
        }
        log_.AddGallerySeeds(next);
        result.added_new_gallery_pages = true;
        std::string note = fmt::format(" - {} {}", ToHumanInt(std::ssize(next)), phrase);
        if (num_seen > 0) {
            note += fmt::format(", but {} had already been visited this run and were not added", ToHumanInt(num_seen));
        }
        return note;
    }

    const NetworkDomainManager& domains_ = GetImportContext().domains();
    const State seed_;
    GallerySeedLog& log_;
    const Work& work_;
    std::set<std::string>& seen_;
};

GallerySeed::GallerySeed() {
    state_.url = "https://example.com/gallery";
    state_.created = state_.modified = GetNow();
}

GallerySeed::GallerySeed(const std::string& url, bool can_generate_more_pages) {
    state_.url = GetImportContext().domains().NormaliseURL(url);
    state_.created = state_.modified = GetNow();
    state_.can_generate_more_pages = can_generate_more_pages;
}

GallerySeed::GallerySeed(Summary summary) {
    static_cast<Summary&>(state_) = std::move(summary);
}

GallerySeed::State GallerySeed::GetState() const {
    Lock lock(lock_);
    return state_;
}

GallerySeed::Summary GallerySeed::GetSummary() const {
    Lock lock(lock_);
    return static_cast<const Summary&>(state_);
}

std::string GallerySeed::GetURL() const {
    Lock lock(lock_);
    return state_.url;
}

std::string GallerySeed::GetIdentity() const {
    Lock lock(lock_);
    return fmt::format("{} {}", state_.created, state_.url);
}

ImportStatus GallerySeed::GetStatus() const {
    Lock lock(lock_);
    return state_.status;
}

std::string GallerySeed::GetNote() const {
    Lock lock(lock_);
    return state_.note;
}

int64_t GallerySeed::GetCreated() const {
    Lock lock(lock_);
    return state_.created;
}

bool GallerySeed::WasRefused() const {
    Lock lock(lock_);
    return state_.status == STATUS_ERROR || (state_.status == STATUS_VETOED && state_.note.starts_with("403"));
}

int GallerySeed::GetPageNumber() const {
    Lock lock(lock_);
    return state_.page_number;
}

JsonMap GallerySeed::GetAPIInfoDict(bool /*simple*/) const {
    Summary summary = GetSummary();
    JsonMap info;
    info["url"] = ToJson(RemoveUserInfo(summary.url));
    info["created"] = summary.created;
    info["modified"] = summary.modified;
    info["status"] = ToJson(summary.status);
    info["note"] = ToJson(summary.note);
    return info;
}

void GallerySeed::SetStatus(ImportStatus status, std::string note) {
    Lock lock(lock_);
    state_.status = status;
    state_.note = std::move(note);
    state_.modified = GetNow();
}

void GallerySeed::SetStatus(ImportStatus status, std::exception_ptr error) {
    SetStatus(status, MakeErrorNote(GetURL(), std::move(error)));
}

void GallerySeed::SetReferralURL(std::string url) {
    Lock lock(lock_);
    state_.referral_url = std::move(url);
}

void GallerySeed::SetFixedServiceKeysToTags(ServiceKeysToTags tags) {
    Lock lock(lock_);
    state_.fixed_service_keys_to_tags = std::move(tags);
}

void GallerySeed::ContinueRun(const State& previous_page) {
    Lock lock(lock_);
    state_.fixed_service_keys_to_tags = previous_page.fixed_service_keys_to_tags;
    state_.gallery_urls_seen = previous_page.gallery_urls_seen;
    state_.page_number = previous_page.page_number + 1;
}

void GallerySeed::ForceNextPageURLGeneration() {
    Lock lock(lock_);
    state_.force_next_page_url_generation = true;
}

GallerySeedPtr GallerySeed::GenerateRestartedDuplicate(bool can_generate_more_pages) const {
    const State state = GetState();
    auto duplicate = std::make_shared<GallerySeed>(state.url, can_generate_more_pages);
    duplicate->SetFixedServiceKeysToTags(state.fixed_service_keys_to_tags);
    if (can_generate_more_pages) duplicate->ForceNextPageURLGeneration();
    return duplicate;
}

GallerySeed::Result GallerySeed::WorkOnURL(GallerySeedLog& log, const Work& work) {
    auto finish = [&](ImportStatus status, std::string note) {
        SetStatus(status, std::move(note));
        if (GallerySeedPtr logged = log.FindEqualGallerySeed(*this)) log.NotifyGallerySeedsUpdated({logged});
    };
    Result result;
    try {
        finish(STATUS_SUCCESSFUL_AND_NEW, Visit(GetState(), log, work).Run(result));
    } catch (...) {
        RethrowIfShutdown();
        URLFailure failure(GetURL());
        if (failure.logs_in_again) return WorkOnURL(log, work);  // once: after a login, there is none for an hour
        if (failure.status == STATUS_UNKNOWN) {
            log.PutOffGallerySeed(*this, failure.note);
        } else {
            finish(failure.status, failure.note);
        }
        failure.ShowAndWait(work.hooks.status_hook);
        if (failure.status == STATUS_ERROR && failure.refusal == Refusal::REFUSED) throw;
        result.cancelled = failure.cancelled;
        result.refusal = failure.refusal;
    }
    return result;
}

NetworkJobPtr GallerySeed::GetExampleNetworkJob(const NetworkJobFactory& factory) const {
    return factory(GetExampleURLToFetch(GetURL()), {});
}

JsonValue GallerySeed::GetSerialisableInfo() const {
    Lock lock(lock_);
    return ToStoredFields(state_.url, state_.can_generate_more_pages,
                          state_.fixed_service_keys_to_tags.GetSerialisableTuple(), state_.created, state_.modified,
                          state_.status, state_.note, state_.referral_url);
}

void GallerySeed::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    std::shared_ptr<ServiceKeysToTags> fixed_tags;
    Lock lock(lock_);
    ReadJsonList(info, state_.url, state_.can_generate_more_pages, fixed_tags, state_.created, state_.modified,
                 state_.status, state_.note, state_.referral_url);
    state_.fixed_service_keys_to_tags = *fixed_tags;
}

std::pair<int, JsonValue> GallerySeed::UpdateSerialisableInfo(int version, JsonValue old_info) {
    if (version != 1) return SerialisableBase::UpdateSerialisableInfo(version, {});
    StoredFields fields(std::move(old_info));
    fields.Insert(2, ServiceKeysToTags().GetSerialisableTuple());
    return fields.AsVersion(2);
}

}  // namespace tarvel::client
