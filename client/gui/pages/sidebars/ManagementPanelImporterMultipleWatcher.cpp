#include "client/gui/pages/sidebars/ManagementPanelImporterMultipleWatcher.h"

#include <fmt/format.h>

#include "client/controller/sessions/ManagementController.h"
#include "client/core/options/ClientOptions.h"
#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/gui/editors/importing/EditGallerySeedLogPanel.h"
#include "client/gui/editors/importing/ImportOptionsButtons.h"
#include "client/gui/editors/importing/SeedCells.h"
#include "client/gui/pages/sidebars/WatcherReviewPanel.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/inputs/TextAndPasteCtrl.h"
#include "client/gui/widgets/lists/ListLayouts.h"
#include "client/gui/widgets/questions/Questions.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

constexpr char IMPORTER_NAME[] = "multiple_watcher_import";
constexpr int STATUS_COLUMN = 3;

}  // namespace

ManagementPanelImporterMultipleWatcher::ManagementPanelImporterMultipleWatcher(
    wxWindow* parent, PageHost& page, GUIContext& context, std::shared_ptr<ManagementController> management_controller)
    : ManagementPanelImporterMultiple(
          parent, page, context, std::move(management_controller), IMPORTER_NAME,
          {.box_title = "watchers", .one = "watcher", .many = "watchers", .in_menu = "watchers", .owners = "watchers"}),
      importer_(management_controller_->GetVariable<MultipleWatcherImport>(IMPORTER_NAME)) {
    MakeList(list_layout::watchers, STATUS_COLUMN);
    list_panel_->AddButton("check now", OnSelected<WatcherImport>(&WatcherImport::CheckNow), Enabled::ON_SELECTION);
    AddPauseFilesButton();
    list_panel_->AddButton("pause/play checking", OnSelected<WatcherImport>(&WatcherImport::PausePlayChecking),
                           Enabled::ON_SELECTION);
    AddRetryAndRemoveButtons();
    list_panel_->AddButton("set options to watchers", [this] { SetOptionsToSelected(); }, Enabled::ON_SELECTION);

    url_input_ = new TextAndPasteCtrl(box_, "urls to watch", [this](const auto& texts) { AddEnteredURLs(texts); });
    box_->Add(url_input_);
    AddPageDefaults();

    review_panel_ = new WatcherReviewPanel(review_place_, context, page_key_, "highlighted watcher");
    FinishLayout(review_panel_, importer_->GetHighlightedWatcher());
    tasks_.Subscribe(topic::clear_multiwatcher_highlights, [this] { ClearHighlightAndMediaPanel(); });
}

void ManagementPanelImporterMultipleWatcher::AddPageDefaults() {
    using Options = MultipleWatcherImport::Options;
    auto store = [this](auto field) {
        return [this, field](const auto& edited) {
            Options options = importer_->GetOptions();
            options.*field = edited;
            importer_->SetOptions(std::move(options));
        };
    };
    const Options options = importer_->GetOptions();
    box_->Add({new CheckerOptionsButton(box_, options.checker_options, store(&Options::checker_options)),
               EvenRow({new FileImportOptionsButton(box_, context_, options.file_import_options, true,
                                                    store(&Options::file_import_options)),
                        new TagImportOptionsButton(box_, context_, options.tag_import_options, true,
                                                   store(&Options::tag_import_options), true)})});
}

void ManagementPanelImporterMultipleWatcher::PendURL(const std::string& url,
                                                     const ServiceKeysToTags& service_keys_to_tags) {
    AddURLs({url}, service_keys_to_tags);
}

ManagementPanelImporterMultiple::Importers ManagementPanelImporterMultipleWatcher::GetImporters() const {
    const std::vector<WatcherImportPtr> watchers = importer_->GetWatchers();
    return {watchers.begin(), watchers.end()};
}

ListRow ManagementPanelImporterMultipleWatcher::GetRow(const NetworkImporter& importer) const {
    const auto& watcher = static_cast<const WatcherImport&>(importer);
    const std::string status = importer_->GetWatcherSimpleStatus(watcher);
    return {GetNameCell(watcher, watcher.GetSubject()),
            GetPauseCell(watcher.FilesPaused()),
            GetPauseCell(watcher.CheckingPaused(), watcher.IsDead()),
            {status, status.empty() ? "zzz" : status},
            GetItemsCell(watcher.GetFileSeedCache()->GetStatus()),
            GetAddedCell(watcher.GetCreationTime())};
}

void ManagementPanelImporterMultipleWatcher::FillMenu(wxMenu* menu) {
    AppendMenuItem(menu, "copy urls", "Copy all the selected watchers' urls to clipboard.",
                   [this] { ToClipboard(JoinTexts(GetSelectedURLs(), "\n")); });
    AppendMenuItem(menu, "open urls", "Open all the selected watchers' urls in your browser.", [this] {
        OpenURLsInWebBrowser(this, context_, GetSelectedURLs(),
                             "You have many watchers selected--are you sure you want to open them all?");
    });
    AppendShowFilesAndRetryItems(menu);
    AppendPauseFilesItem(menu);
    AppendMenuItem(menu, "pause/play checking", "Pause/play all the selected watchers' checking routines.",
                   OnSelected<WatcherImport>(&WatcherImport::PausePlayChecking));
}

void ManagementPanelImporterMultipleWatcher::StoreHighlight(const ImporterPtr& importer) {
    importer_->SetHighlightedWatcher(std::static_pointer_cast<WatcherImport>(importer));
}

void ManagementPanelImporterMultipleWatcher::ReviewImporter(const ImporterPtr& importer) {
    review_panel_->SetWatcher(std::static_pointer_cast<WatcherImport>(importer));
}

void ManagementPanelImporterMultipleWatcher::RemoveImporter(const NetworkImporter& importer) {
    importer_->RemoveWatcher(importer.GetKey());
}

int64_t ManagementPanelImporterMultipleWatcher::CountAlive(const Importers& importers) const {
    return std::ranges::count_if(importers, [](const ImporterPtr& importer) {
        return static_cast<const WatcherImport&>(*importer).CurrentlyAlive();
    });
}

void ManagementPanelImporterMultipleWatcher::AddURLs(const std::vector<std::string>& urls,
                                                     const ServiceKeysToTags& service_keys_to_tags) {
    Importers added;
    for (const std::string& url : urls) {
        if (WatcherImportPtr watcher = importer_->AddURL(url, service_keys_to_tags)) added.push_back(watcher);
    }
    ShowNewImporters(added, context_.options().GetBoolean("highlight_new_watcher"));
}

void ManagementPanelImporterMultipleWatcher::AddEnteredURLs(const std::vector<std::string>& texts) {
    std::vector<std::string> urls, others;
    for (const std::string& text : SplitPastedURLs(texts)) {
        try {
            context_.domain_manager().NormaliseURL(text);
            urls.push_back(text);
        } catch (const URLClassException&) {
            others.push_back(text);
        }
    }
    AddURLs(urls, {});
    if (others.empty()) return;
    ShowMessageBox(this, fmt::format("Only URLs can be watched, so this was left out:\n\n{}", JoinTexts(others, "\n")));
}

std::vector<std::string> ManagementPanelImporterMultipleWatcher::GetSelectedURLs() const {
    std::vector<std::string> urls;
    for (const WatcherImportPtr& watcher : GetSelected<WatcherImport>()) urls.push_back(watcher->GetURL());
    return urls;
}

void ManagementPanelImporterMultipleWatcher::SetOptionsToSelected() {
    if (!Confirm(this,
                 "Set the current checker, file import, and tag import options to all the selected watchers? (by "
                 "default, these options are only applied to new watchers)")) {
        return;
    }
    const MultipleWatcherImport::Options options = importer_->GetOptions();
    for (const WatcherImportPtr& watcher : GetSelected<WatcherImport>()) {
        watcher->SetCheckerOptions(options.checker_options);
        watcher->SetFileImportOptions(options.file_import_options);
        watcher->SetTagImportOptions(options.tag_import_options);
    }
    ReviewImporter(GetHighlighted());
}

}  // namespace tarvel::client
