#include "client/gui/manage/tags/ManageURLsPanel.h"

#include "client/core/ClientConstants.h"
#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/downloader/domains/URLTools.h"
#include "client/gui/manage/tags/PastedLines.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "client/gui/widgets/windows/UnenteredText.h"
#include "client/media/db_actions/WriteContentUpdates.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

constexpr ListLayout URLS_LAYOUT{"known_urls", 10, 110, {{{"url", STRETCH}}}};
constexpr const char* NO_URL_MESSAGE = "Could not parse that URL! Please make sure you include http:// or https://.";

}  // namespace

ManageURLsPanel::ManageURLsPanel(wxWindow* parent, GUIContext& context, const std::vector<MediaPtr>& media)
    : ManagePanel(parent), context_(context), editor_(media) {
    auto* warning = WithColour(
        new BetterStaticText(this,
                             "Warning: you are editing urls for multiple files!\n"
                             "Be very careful about adding URLs here, as they will apply to everything.\n"
                             "Adding the same URL to multiple files is only appropriate for gallery-type URLs!"),
        COLOUR_RED);
    warning->Show(editor_.GetNumFiles() != 1);

    list_ = new BetterListCtrl<std::string>(this, URLS_LAYOUT,
                                            [this](const std::string& url) { return ListRow{editor_.GetLabel(url)}; });
    list_->OnDelete([this] { RemoveSelected(); });
    list_->OnActivate([this] { EditSelected(); });
    list_->SetData(editor_.GetURLs());

    input_ = new TextCtrl(this, "", wxTE_PROCESS_ENTER);
    input_->OnEnter([this] { RunUnlessVetoed(this, [this] { EnterInput(); }); });
    MarkAsEntryBox(input_);

    SetSizer(Column({
        warning,
        Grow(list_),
        input_,
        ButtonRow({new BetterButton(this, "copy all", [this] { ToClipboard(JoinTexts(editor_.GetURLs(), "\n")); }),
                   new BetterButton(this, "paste", [this] { Paste(); })}),
    }));
    SetFocusLater(input_);
}

void ManageURLsPanel::CommitChanges() {
    if (editor_.GetContentUpdates().empty()) return;
    WriteContentUpdates(context_.db(), {{COMBINED_LOCAL_FILE_SERVICE_KEY, editor_.GetContentUpdates()}});
}

bool ManageURLsPanel::HasChanges() {
    return !editor_.GetContentUpdates().empty();
}

bool ManageURLsPanel::ProcessApplicationCommand(const ApplicationCommand& command) {
    const auto* name = std::get_if<std::string>(&command.GetData());
    if (name && *name == "manage_file_urls") {
        OKParent();
    } else if (name && *name == "set_search_focus") {
        input_->SetFocus();
    } else {
        return false;
    }
    return true;
}

void ManageURLsPanel::EnterInput() {
    const std::vector<std::string> urls = DeserialiseNewlinedTexts(input_->GetText());
    if (urls.empty()) return OKParent();
    for (const std::string& url : urls) {
        if (URLParts::Split(url).scheme.empty()) throw VetoException(NO_URL_MESSAGE);
    }
    AddURLs(urls, NO_URL_MESSAGE);
    input_->SetText("");
}

void ManageURLsPanel::Paste() {
    AddURLs(GetClipboardLines(), "I could not understand what was in the clipboard");
}

// Adds all of the URLs or none.
void ManageURLsPanel::AddURLs(std::vector<std::string> urls, const char* failure_message) {
    try {
        for (std::string& url : urls) url = context_.domain_manager().NormaliseURL(url);
    } catch (const TarvelException&) {
        throw VetoException(failure_message);
    }
    for (const std::string& url : urls) {
        if (!url.empty()) editor_.AddURL(url);
    }
    list_->SetData(editor_.GetURLs());
}

void ManageURLsPanel::RemoveSelected() {
    for (const std::string& url : list_->GetSelected()) editor_.RemoveURL(url);
    list_->DeleteSelected();
}

void ManageURLsPanel::EditSelected() {
    if (list_->HasOneSelected()) {
        input_->SetText(list_->GetSelected()[0]);
        input_->SetFocus();
        input_->SetInsertionPointEnd();
    }
    RemoveSelected();
}

}  // namespace tarvel::client
