#include "client/gui/pages/commands/URLCommands.h"

#include <fmt/format.h>

#include "client/core/jobs/JobKey.h"
#include "client/core/options/ClientPaths.h"
#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/gui/pages/commands/CopyCommands.h"
#include "client/gui/widgets/questions/Questions.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "foundation/base/ScopeExit.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/runtime/threads/Publisher.h"
#include "foundation/runtime/threads/ThreadShutdown.h"
#include "foundation/runtime/threads/Workers.h"

namespace tarvel::client {

namespace {

constexpr size_t MAX_URLS_WITHOUT_POPUP = 5;
constexpr size_t MAX_URLS_WITHOUT_WARNING = 10;

bool Matches(const URLClass& url_class, const std::string& url) {
    try {
        return url_class.Matches(url);
    } catch (const URLClassException&) {
        return false;
    }
}

void THREADOpenURLs(GUIContext& context, const std::set<std::string>& urls) {
    const auto job_key = std::make_shared<JobKey>(JobKeyOptions{.pausable = true, .cancellable = true});
    job_key->SetVariable(popup_title, "Opening URLs");
    if (urls.size() > MAX_URLS_WITHOUT_POPUP) context.publisher().pub(topic::message, job_key);
    ScopeExit finish([&] {
        job_key->Finish();
        job_key->Delete(1);
    });
    int64_t position = 0;
    for (const std::string& url : urls) {
        if (job_key->WaitIfNeeded()) return;
        ++position;
        job_key->SetVariable(popup_text_1, ConvertValueRangeToPrettyString(position, std::ssize(urls)));
        job_key->SetVariable(popup_gauge_1, PopupGauge{position, std::ssize(urls)});
        LaunchURLInWebBrowser(url, context.options());
        SleepUnlessShuttingDown(1);
    }
}

}  // namespace

URLClassPtr FindURLClass(GUIContext& context, const std::string& url) {
    try {
        return context.domain_manager().GetURLClass(url);
    } catch (const URLClassException&) {
        return nullptr;
    }
}

LabelledURLs GetLabelledURLs(GUIContext& context, const MediaResult& file) {
    LabelledURLs result;
    const LocationsManager::Ptr locations = file.GetLocationsManager();
    for (const std::string& url : locations->urls) {
        if (const URLClassPtr url_class = FindURLClass(context, url)) {
            result.recognised.emplace_back(fmt::format("{}: {}", url_class->GetName(), url), url);
        } else {
            result.unmatched.emplace_back(url, url);
        }
    }
    std::ranges::sort(result.recognised);
    return result;
}

std::set<std::string> GetMediaURLs(const std::vector<MediaResultPtr>& files, const URLClass* url_class) {
    std::set<std::string> urls;
    for (const MediaResultPtr& file : files) {
        const LocationsManager::Ptr locations = file->GetLocationsManager();
        for (const std::string& url : locations->urls) {
            if (!url_class || Matches(*url_class, url)) urls.insert(url);
        }
    }
    return urls;
}

void CopyURLs(GUIContext& context, const std::set<std::string>& urls) {
    CopyLinesToClipboard(context, {urls.begin(), urls.end()});
}

void OpenURLs(wxWindow* parent, GUIContext& context, const std::set<std::string>& urls) {
    if (urls.empty()) return;
    if (urls.size() == 1) return LaunchURLInWebBrowser(*urls.begin(), context.options());
    const std::string question =
        fmt::format("Open the {} URLs in your web browser?{}", ToHumanInt(std::ssize(urls)),
                    urls.size() > MAX_URLS_WITHOUT_WARNING ? " This will take some time." : "");
    if (!Confirm(parent, question)) return;
    context.workers().CallToThread("open urls", [&context, urls] { THREADOpenURLs(context, urls); });
}

void DoOpenKnownURLFromShortcut(wxWindow* parent, GUIContext& context, const MediaResult& file) {
    auto [choices, unmatched] = GetLabelledURLs(context, file);
    if (choices.empty()) return;
    std::optional<std::string> url = choices.front().second;
    if (choices.size() > 1) {
        choices.insert(choices.end(), unmatched.begin(), unmatched.end());
        url = SelectFromList(parent, "Select which URL", choices, {.sort = false});
    }
    if (url) LaunchURLInWebBrowser(*url, context.options());
}

}  // namespace tarvel::client
