#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/gui/editors/importing/GUGKeyAndNameSelector.h"
#include "client/gui/editors/importing/ImportOptionsButtons.h"
#include "client/gui/manage/options/pages/Pages.h"

namespace tarvel::client {
namespace {

wxWindow* MakeWaitSpin(OptionGroup box, IntegerOption option, int64_t max) {
    return WithToolTip(
        box.Spin(option, 1, max),
        "Gallery page fetches are heavy requests. They should not wait long, but they are worth throttling: so that "
        "they do not crowd out file downloads, so that a queue does not fill up before you notice a poor query, and "
        "to spare the servers.\n\nThese delays/lots are per-domain.\n\nIf you do not understand this, just leave it "
        "alone.");
}

void AddGalleryDownloader(OptionGroup box) {
    auto* source = new GUGKeyAndNameSelector(box.window(), box.context(),
                                             NetworkDomainManager::GetDefaultGUGKeyAndName(box.options()));
    // The selector may have found the generator by its name, and then starts with another key than the stored one.
    box.Bind(source, [initial = source->GetValue()](ClientOptions& options, const GUGKeyAndName& chosen) {
        if (chosen != initial) NetworkDomainManager::SetDefaultGUGKeyAndName(options, chosen);
    });
    box.Rows({
        {"Default download source:", source},
        {"If new query entered and no current highlight, highlight the new query:", box.Tick("highlight_new_query")},
        {"Additional fixed time (in seconds) to wait between gallery page fetches:",
         MakeWaitSpin(box, "gallery_page_wait_period_pages", 120)},
        {"By default, stop searching once this many files are found:",
         box.NoneableSpin(&LegacyOptions::gallery_file_limit, {.min = 1})},
    });
}

void AddSubscriptions(OptionGroup box) {
    box.Rows({
        {"Additional fixed time (in seconds) to wait between gallery page fetches:",
         MakeWaitSpin(box, "gallery_page_wait_period_subscriptions", 30)},
        {"Maximum number of subscriptions that can sync simultaneously:",
         box.Spin("max_simultaneous_subscriptions", 1, 100)},
        {"If a subscription has this many failed file imports, stop and continue later:",
         WithToolTip(box.NoneableSpin("subscription_file_error_cancel_threshold", {.min = 1, .unit = "errors"}),
                     "This is a simple patch that is useful for subscriptions to unreliable sites.")},
        {"Sync subscriptions in random order:",
         WithToolTip(box.Tick("process_subs_in_random_order"),
                     "A random order stops one subscription from always getting first use of the available bandwidth. "
                     "Otherwise they run in alphabetical order.")},
    });
    auto* checker = new CheckerOptionsButton(box.window(), box.options().GetDefaultSubscriptionCheckerOptions());
    box.Add({box.Bind(checker, &ClientOptions::SetDefaultSubscriptionCheckerOptions), FLAGS_SMALL_INDENT});
}

void AddWatchers(OptionGroup box) {
    box.Rows({
        {"Additional fixed time (in seconds) to wait between watcher checks:",
         MakeWaitSpin(box, "watcher_page_wait_period", 120)},
        {"If new watcher entered and no current highlight, highlight the new watcher:",
         box.Tick("highlight_new_watcher")},
    });
    auto* checker = new CheckerOptionsButton(box.window(), box.options().GetDefaultWatcherCheckerOptions());
    box.Add({box.Bind(checker, &ClientOptions::SetDefaultWatcherCheckerOptions), FLAGS_SMALL_INDENT});
}

void AddMisc(OptionGroup box) {
    box.Rows({
        {"Pause character:", box.Text("pause_character")},
        {"Stop character:", box.Text("stop_character")},
        {"Show a 'N' (for 'new') count on short file import summaries:",
         box.Tick("show_new_on_file_seed_short_summary")},
        {"Show a 'D' (for 'deleted') count on short file import summaries:",
         box.Tick("show_deleted_on_file_seed_short_summary")},
        {"Delay time on a gallery/watcher network error:", box.Duration("downloader_network_error_delay", 600)},
        {"Delay time on a subscription network error:", box.Duration("subscription_network_error_delay", 600)},
        {"Delay time on a subscription other error:", box.Duration("subscription_other_error_delay", 600)},
    });
}

}  // namespace

void FillDownloadingPage(OptionGroup page) {
    AddGalleryDownloader(page.Box("gallery downloader"));
    AddSubscriptions(page.Box("subscriptions"));
    AddWatchers(page.Box("watchers"));
    AddMisc(page.Box("misc"));
}

}  // namespace tarvel::client
