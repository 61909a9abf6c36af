#include "client/downloader/seeds/Importing.h"

#include <random>
#include <unordered_set>

#include <fmt/format.h>

#include "client/core/URLs.h"
#include "client/core/options/ClientOptions.h"
#include "client/downloader/domains/URLTools.h"
#include "client/downloader/seeds/FileSeed.h"
#include "client/downloader/seeds/FileSeedCache.h"
#include "foundation/base/Collections.h"
#include "foundation/base/ReportErrors.h"
#include "foundation/base/ScopeExit.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Text.h"
#include "foundation/runtime/threads/Publisher.h"
#include "foundation/runtime/threads/ThreadShutdown.h"

namespace tarvel::client {

namespace {

bool HasSchemeAndHost(const std::string& url) {
    try {
        ConvertURLIntoDomain(url);
        return true;
    } catch (const URLClassException&) {
        return false;
    }
}

NetworkJobFactory MakeOverridingJobFactory(std::optional<int64_t> delay) {
    return [delay](const std::string& url, NetworkJobArguments arguments) {
        auto job = std::make_shared<NetworkJob>("GET", url, std::move(arguments));
        job->OverrideBandwidth(delay);
        return job;
    };
}

FileSeedPtr DownloadRawFile(const std::string& url, const SeedHooks& hooks) {
    auto seed = std::make_shared<FileSeed>(FILE_SEED_TYPE_URL, url);
    seed->DownloadAndImportRawFile(url, GetImportOptions().GetDefaultFileImportOptions("loud"), hooks);
    return seed;
}

}  // namespace

double GetRepeatingJobInitialDelay() {
    static thread_local std::minstd_rand random{std::random_device()()};
    return std::uniform_real_distribution<>(0.5, 1)(random);
}

bool PageImporterShouldStopWorking(const Bytes& page_key) {
    return ImportsAreShuttingDown() || !GetImportContext().host.PageAlive(page_key);
}

FileSeeds ConvertAllParseResultsToFileSeeds(const AllParseResults& all_results, const std::string& source_url,
                                            const FileImportOptions& file_import_options) {
    FileSeeds seeds;
    std::unordered_set<std::string> taken;
    for (const ParseResults& results : all_results) {
        std::vector<std::string> urls = GetURLsFromParseResults(results, {URL_TYPE_DESIRED}, true);
        std::erase_if(urls, [](const std::string& url) { return !HasSchemeAndHost(url); });

        // Each seed would otherwise walk all the URLs of the page. A hash can describe only one of several files.
        ParseResults shared = results;
        std::erase_if(shared, [&](const ParseResult& result) {
            const AdditionalInfo& info = result.content->additional_info;
            if (const auto* url = std::get_if<URLContent>(&info)) return url->url_type != URL_TYPE_SOURCE;
            return std::holds_alternative<HashContent>(info) && urls.size() > 1;
        });
        for (const std::string& url : urls) {
            if (!taken.insert(url).second) continue;
            FileSeed& seed = *seeds.emplace_back(std::make_shared<FileSeed>(FILE_SEED_TYPE_URL, url));
            seed.SetReferralURL(source_url);
            seed.AddParseResults(shared, file_import_options);
        }
    }
    return seeds;
}

FileSeedsAdded UpdateFileSeedCacheWithFileSeeds(FileSeedCache& cache, const FileSeeds& seeds,
                                                std::optional<int64_t> max_new_urls_allowed) {
    FileSeedsAdded result;
    FileSeeds new_seeds;
    for (const FileSeedPtr& seed : seeds) {
        CheckIfThreadShuttingDown();  // a page may list hundreds of thousands
        if (max_new_urls_allowed && std::ssize(new_seeds) >= *max_new_urls_allowed) {
            result.can_search_for_more_files = false;
            result.stop_reason = HIT_FILE_LIMIT;
            break;
        }
        if (cache.HasFileSeed(*seed)) {
            ++result.num_already_in;
        } else {
            new_seeds.push_back(seed);
        }
    }
    result.num_added = cache.AddFileSeeds(new_seeds);
    return result;
}

void PublishPresentationHashes(const std::string& publishing_label, const std::vector<Hash>& hashes,
                               bool publish_to_popup_button, bool publish_files_to_page) {
    Publisher& publisher = GetImportContext().publisher;
    if (publish_to_popup_button) {
        auto job_key = std::make_shared<JobKey>();
        job_key->SetVariable(popup_files_mergable, true);
        job_key->SetVariable(popup_files, {hashes, publishing_label});
        publisher.pub(topic::message, job_key);
    }
    if (publish_files_to_page) publisher.pub(topic::imported_files_to_page, hashes, publishing_label);
}

NetworkJobPresentationContextFactory GenerateSinglePopupNetworkJobPresentationContextFactory(JobKeyPtr job_key) {
    return [job_key](const NetworkJobPtr& job) {
        return NetworkJobPresentationContext([&] { job_key->SetVariable(popup_network_job, job); },
                                             [job_key] { job_key->DeleteVariable(popup_network_job); });
    };
}

NetworkJobPresentationContextFactory GenerateMultiplePopupNetworkJobPresentationContextFactory(JobKeyPtr job_key) {
    return [job_key](const NetworkJobPtr& job) {
        return NetworkJobPresentationContext([&] { job_key->SetVariable(popup_network_job, job); },
                                             [job_key] { job_key->SetVariable(popup_network_job, NetworkJobPtr()); });
    };
}

void THREADDownloadURL(const JobKeyPtr& job_key, const std::string& url, const std::string& url_string,
                       NetworkJobFactory make_job) {
    ScopeExit finish([&] { job_key->Finish(); });
    auto show = [&](const std::string& text) { job_key->SetVariable(popup_text_1, text); };
    job_key->SetVariable(popup_title, url_string);
    show("initialising");

    FileSeedPtr seed = DownloadRawFile(url, {make_job ? std::move(make_job) : MakeOverridingJobFactory(30),
                                             GenerateSinglePopupNetworkJobPresentationContextFactory(job_key), show});
    if (seed->IsSuccessful()) {
        show(seed->GetStatus() == STATUS_SUCCESSFUL_AND_NEW ? "successful!" : "was already in the database!");
        if (auto hash = seed->GetHash()) job_key->SetVariable(popup_files, {{*hash}, "download"});
    } else if (seed->IsDeleted()) {
        show("had already been deleted!");
    }
}

void THREADDownloadURLs(const JobKeyPtr& job_key, const std::vector<std::string>& urls, const std::string& title,
                        NetworkJobFactory make_job) {
    ScopeExit finish([&] { job_key->Finish(); });
    job_key->SetVariable(popup_title, title);
    job_key->SetVariable(popup_text_1, "initialising");
    const SeedHooks hooks{make_job ? std::move(make_job) : MakeOverridingJobFactory(std::nullopt),
                          GenerateMultiplePopupNetworkJobPresentationContextFactory(job_key),
                          [&](const std::string& text) { job_key->SetVariable(popup_text_2, text); }};

    StatusesToCounts counts;
    std::vector<Hash> hashes;
    int64_t number = 0;
    for (const std::string& url : urls) {
        if (job_key->WaitIfNeeded()) break;
        job_key->SetVariable(popup_text_1, ConvertValueRangeToPrettyString(++number, std::ssize(urls)));
        job_key->SetVariable(popup_gauge_1, {number, std::ssize(urls)});
        ReportErrors(
            [&] {
                FileSeedPtr seed = DownloadRawFile(url, hooks);
                ++counts[seed->GetStatus()];
                if (seed->IsSuccessful() && seed->HasHash()) hashes.push_back(*seed->GetHash());
            },
            [&] {
                ++counts[STATUS_ERROR];
                Print(fmt::format("{} failed to import!\n{}", GetLoggableURL(url), DescribeError().trace));
            });
        job_key->DeleteVariable(popup_text_2);
    }

    constexpr std::pair<ImportStatus, const char*> WORDS[] = {{STATUS_SUCCESSFUL_AND_NEW, "successful"},
                                                              {STATUS_SUCCESSFUL_BUT_REDUNDANT, "already in db"},
                                                              {STATUS_DELETED, "deleted"},
                                                              {STATUS_ERROR, "failed (errors written to log)"}};
    std::vector<std::string> parts;
    for (const auto& [status, word] : WORDS) {
        if (counts[status] > 0) parts.push_back(fmt::format("{} {}", ToHumanInt(counts[status]), word));
    }
    job_key->DeleteVariable(popup_network_job);
    job_key->SetVariable(popup_text_1, JoinTexts(parts, ", "));
    if (!hashes.empty()) job_key->SetVariable(popup_files, {DedupeList(std::move(hashes)), "downloads"});
    job_key->DeleteVariable(popup_gauge_1);
}

}  // namespace tarvel::client
