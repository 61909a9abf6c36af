// What a refresh of a page with 500 queries or watchers costs, and how quickly 500 subscriptions with a million URLs
// open and sort. The argument is the number of URLs in each subscription. Nothing is downloaded.

#include <wx/frame.h>

#include "bench/Stopwatch.h"
#include "client/core/options/ClientOptions.h"
#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/downloader/seeds/FileSeed.h"
#include "client/gui/editors/importing/EditSubscriptionsPanel.h"
#include "client/gui/pages/notebook/Page.h"
#include "client/gui/pages/sidebars/ManagementPanelImporterMultipleGallery.h"
#include "client/gui/pages/sidebars/ManagementPanelImporterMultipleWatcher.h"
#include "client/gui/shell/FrameGUI.h"
#include "client/gui/widgets/windows/Frames.h"
#include "tests/support/TemporaryFolder.h"
#include "tests/support/downloader/TestSiteDefinitions.h"
#include "tests/support/gui/Controls.h"
#include "tests/support/gui/TestClient.h"
#include "tests/support/gui/Toolkit.h"

using namespace tarvel;
using namespace tarvel::client;

namespace {

constexpr int NUM_ROWS = 500;

void Report(std::string_view name, double milliseconds) {
    fmt::print("{:<58}{:>9.1f} ms\n", name, milliseconds);
}

void AddSeeds(FileSeedCache& cache, int count) {
    FileSeeds seeds;
    for (int i = 0; i < count; ++i) {
        seeds.push_back(std::make_shared<FileSeed>(FILE_SEED_TYPE_URL, fmt::format("https://a.localhost/post/{}", i)));
        seeds.back()->SetStatus(STATUS_SUCCESSFUL_AND_NEW);
    }
    cache.AddFileSeeds(seeds);
}

void MeasurePage(std::string_view name, Page& page, const std::function<void()>& add_importers) {
    auto& panel = dynamic_cast<ManagementPanelImporterMultiple&>(*page.GetManagementPanel());
    auto refresh = [&] { panel.UpdateImportStatusNow(); };
    Report(fmt::format("refresh of a page without {} (floor)", name), MeasureMilliseconds(refresh, 10));
    add_importers();
    Report(fmt::format("first refresh with {} {}", NUM_ROWS, name), MeasureMilliseconds(refresh));
    test::WaitUntilPainted(page);
    Report(fmt::format("refresh with {} {}", NUM_ROWS, name), MeasureMilliseconds(refresh, 10));
}

void MeasurePages(test::TestClient& client) {
    GUIContext& context = client.context();
    const test::TestSite site;
    const GUGKeyAndName gug = test::AddTestSiteDefinitions(context.domain_manager(), site);
    context.options().SetBoolean("pause_all_gallery_searches", true);
    context.options().SetBoolean("pause_all_watcher_checkers", true);

    Page* page = client.main_window().notebook().NewPageImportGallery();
    MeasurePage("queries", *page, [&] {
        auto importer = page->GetManagementController()->GetVariable<MultipleGalleryImport>("multiple_gallery_import");
        importer->SetGUGKeyAndName(gug);
        for (int i = 0; i < NUM_ROWS; ++i) {
            AddSeeds(*importer->PendQueries({fmt::format("query_{}", i)}).at(0)->GetFileSeedCache(), 20);
        }
    });
    page = client.main_window().notebook().NewPageImportMultipleWatcher();
    MeasurePage("watchers", *page, [&] {
        auto importer = page->GetManagementController()->GetVariable<MultipleWatcherImport>("multiple_watcher_import");
        for (int i = 0; i < NUM_ROWS; ++i)
            AddSeeds(*importer->AddURL(site.GetThreadURL(i + 1))->GetFileSeedCache(), 20);
    });
}

void MeasureSubscriptions(test::TestClient& client, int urls_each) {
    Subscriptions subscriptions;
    for (int i = 0; i < NUM_ROWS; ++i) {
        subscriptions.push_back(std::make_shared<Subscription>(fmt::format("subscription {}", i)));
        Subscription::Settings settings = subscriptions.back()->ToTuple();
        for (const char* text : {"cat", "dog"}) {
            settings.queries.push_back(std::make_shared<SubscriptionQuery>(text));
            AddSeeds(*settings.queries.back()->GetFileSeedCache(), urls_each / 2);
        }
        subscriptions.back()->SetTuple(std::move(settings));
    }
    client.Settle();

    EditSubscriptionsPanel* panel = nullptr;
    auto open = [&](const Subscriptions& listed) {
        panel = ShowInFrame<EditSubscriptionsPanel>(&client.main_window(), "subscriptions", client.context(), listed,
                                                    false);
        test::WaitUntilPainted(*panel);
    };
    Report("open no subscriptions (floor)", MeasureMilliseconds([&] { open({}); }));
    Report(fmt::format("open {} subscriptions with {} URLs", NUM_ROWS, NUM_ROWS * urls_each),
           MeasureMilliseconds([&] { open(subscriptions); }));
    auto& list = test::Find<ListCtrlBase>(*panel);
    Report("sort them by name, backwards", MeasureMilliseconds([&] { list.Sort(0, false); }));
    Report("sort them by items", MeasureMilliseconds([&] { list.Sort(6, true); }));
    Report("select them all", MeasureMilliseconds([&] {
               list.SelectAll();
               test::RunPostedCalls();
           }));
}

}  // namespace

int main(int argc, char** argv) {
    test::StartToolkit();
    {
        const test::TemporaryFolder folder;
        test::TestClient client(folder.path());
        MeasureSubscriptions(client, argc > 1 ? std::stoi(argv[1]) : 2000);
        MeasurePages(client);
    }
    test::StopToolkit();
}
