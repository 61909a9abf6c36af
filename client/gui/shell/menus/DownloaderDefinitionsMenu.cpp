#include "client/gui/shell/menus/DownloaderDefinitionsMenu.h"

#include "client/downloader/network/NetworkEngine.h"
#include "client/downloader/network/NetworkLoginManager.h"
#include "client/gui/editors/parsers/EditParsersPanel.h"
#include "client/gui/editors/parsers/ManageParsingScriptsPanel.h"
#include "client/gui/editors/sites/DownloaderExportPanel.h"
#include "client/gui/editors/sites/EditGUGsPanel.h"
#include "client/gui/editors/sites/EditLoginScriptsPanel.h"
#include "client/gui/editors/sites/EditLoginsPanel.h"
#include "client/gui/editors/sites/EditURLClassLinksPanel.h"
#include "client/gui/editors/sites/EditURLClassesPanel.h"
#include "client/gui/editors/sites/ReviewDownloaderImport.h"
#include "client/gui/shell/FrameGUI.h"
#include "client/gui/widgets/windows/Dialogs.h"
#include "client/gui/widgets/windows/Frames.h"
#include "client/gui/widgets/windows/Menus.h"

namespace tarvel::client {

namespace {

void ManageGUGs(FrameGUI& frame) {
    NetworkDomainManager& domains = frame.context().domain_manager();
    if (auto gugs = EditInDialog<EditGUGsPanel>(&frame, "manage gallery url generators", domains, domains.GetGUGs()))
        domains.SetGUGs(std::move(*gugs));
}

void ManageURLClasses(FrameGUI& frame) {
    NetworkDomainManager& domains = frame.context().domain_manager();
    if (auto url_classes = EditInDialog<EditURLClassesPanel>(&frame, "manage url classes", domains.GetURLClasses())) {
        domains.SetURLClasses(std::move(*url_classes));
        domains.TryToLinkURLClassesAndParsers();
    }
}

void ManageParsers(FrameGUI& frame) {
    NetworkDomainManager& domains = frame.context().domain_manager();
    if (auto parsers =
            EditInDialog<EditParsersPanel>(&frame, "manage parsers", frame.context(), domains.GetParsers())) {
        domains.SetParsers(std::move(*parsers));
        domains.TryToLinkURLClassesAndParsers();
    }
}

void ManageURLClassLinks(FrameGUI& frame) {
    NetworkDomainManager& domains = frame.context().domain_manager();
    auto links = EditInDialog<EditURLClassLinksPanel>(&frame, "manage url class links", domains.GetURLClasses(),
                                                      domains.GetParsers(), domains.GetURLClassKeysToParserKeys());
    if (links) domains.SetURLClassKeysToParserKeys(std::move(*links));
}

void ManageLoginScripts(FrameGUI& frame) {
    NetworkLoginManager& logins = frame.context().login_manager();
    if (auto scripts = EditInDialog<EditLoginScriptsPanel>(&frame, "manage login scripts", frame.context(),
                                                           logins.GetLoginScripts()))
        logins.SetLoginScripts(std::move(*scripts));
}

void ManageLogins(FrameGUI& frame) {
    NetworkEngine& engine = frame.context().network_engine();
    NetworkLoginManager& logins = engine.login_manager();

    DialogEdit dialog(&frame, "manage logins");
    auto* panel = new EditLoginsPanel(&dialog, engine, logins.GetLoginScripts(), logins.GetDomainsToLoginInfo());
    auto edited = dialog.Edit(panel);
    if (!edited) return;
    logins.SetDomainsToLoginInfo(std::move(*edited));
    if (const auto& domains = panel->GetDomainsToLoginAfterOK(); !domains.empty()) engine.ForceLogins(domains);
}

}  // namespace

void FillDownloaderDefinitionsMenu(wxMenu* menu, FrameGUI& frame) {
    AppendMenuItem(menu, "manage gallery url generators", "Edit how a search becomes the URL of a site's gallery.",
                   [&frame] { ManageGUGs(frame); });
    AppendMenuItem(menu, "manage url classes", "Edit which URLs the client recognises.",
                   [&frame] { ManageURLClasses(frame); });
    AppendMenuItem(menu, "manage parsers", "Edit how the client finds files and tags in web pages.",
                   [&frame] { ManageParsers(frame); });
    AppendMenuItem(menu, "manage login scripts", "Edit how the client logs in to sites.",
                   [&frame] { ManageLoginScripts(frame); });
    AppendSeparator(menu);
    AppendMenuItem(menu, "manage url class links", "Choose which parser reads the pages of each URL class.",
                   [&frame] { ManageURLClassLinks(frame); });
    AppendMenuItem(menu, "export downloaders", "Share downloaders as a png file.", [&frame] {
        ReviewInDialog<DownloaderExportPanel>(&frame, "export downloaders", frame.context().network_engine());
    });
    AppendSeparator(menu);
    AppendMenuItem(
        menu, "SEMI-LEGACY: manage file lookup scripts", "Edit the scripts that look up tags for a single file.",
        [&frame] { ManageInDialog<ManageParsingScriptsPanel>(&frame, "manage parsing scripts", frame.context()); });
}

void AppendImportDownloadersItem(wxMenu* menu, FrameGUI& frame) {
    AppendMenuItem(menu, "import downloaders", "Add downloaders that others have shared as png files.",
                   [&frame] { ShowInFrame<ReviewDownloaderImport>(&frame, "import downloaders", frame.context()); });
}

void AppendManageLoginsItem(wxMenu* menu, FrameGUI& frame) {
    AppendMenuItem(menu, "manage logins", "Edit which sites the client logs in to, and with which credentials.",
                   [&frame] { ManageLogins(frame); });
}

}  // namespace tarvel::client
