#include "client/gui/manage/network/CookiesReviewPanel.h"

#include <fmt/format.h>

#include "client/downloader/domains/NetworkSessionManager.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/lists/BetterListCtrlPanel.h"
#include "client/gui/widgets/windows/FileDropTarget.h"
#include "foundation/base/Clock.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Print.h"
#include "foundation/files/reading/InputFile.h"

namespace tarvel::client {

namespace {

constexpr int64_t MAX_FILE_SIZE = 64 << 20;

std::vector<Cookie> ReadCookiesTxt(const std::filesystem::path& path) {
    const InputFile file(path);
    if (file.GetSize() > MAX_FILE_SIZE) throw ParseException("That file is too large to be a cookies.txt.");
    const std::vector<uint8_t> bytes = file.ReadAt(0, static_cast<size_t>(file.GetSize()));
    return ParseCookiesTxt(std::string(bytes.begin(), bytes.end()));
}

// Returns the number of cookies that have not expired.
int64_t ImportFiles(const std::vector<std::filesystem::path>& paths, NetworkSessionManager& sessions,
                    const std::optional<NetworkContext>& import_into) {
    int64_t count = 0;
    for (const std::filesystem::path& path : paths) {
        for (const Cookie& cookie : ReadCookiesTxt(path)) {
            const NetworkSessionPtr session =
                import_into ? sessions.GetSession(*import_into) : sessions.GetSessionForDomain(cookie.domain);
            session->cookies.SetCookie(cookie);
            if (!TimeHasPassed(cookie.expires)) ++count;
        }
        sessions.SetDirty();
    }
    return count;
}

}  // namespace

CookiesReviewPanel::CookiesReviewPanel(wxWindow* parent, GUIContext& context, std::optional<NetworkContext> import_into)
    : ReviewPanel(parent),
      context_(context),
      sessions_(context.session_manager()),
      import_into_(std::move(import_into)) {}

void CookiesReviewPanel::AddImportButton(BetterListCtrlPanel* panel) {
    panel->AddButton("import cookies.txt (drag and drop also works!)", [this] {
        if (const auto path = ChooseFile(this, "select cookies.txt")) ImportCookiesTxt({*path});
    });
    panel->SetDropTarget(
        new FileDropTarget(panel, {.filenames = [this](const auto& paths) { ImportCookiesTxt(paths); }}));
}

void CookiesReviewPanel::ImportCookiesTxt(const std::vector<std::filesystem::path>& paths) {
    tasks_.Run(
        "import cookies.txt",
        [paths, &sessions = sessions_, into = import_into_] { return ImportFiles(paths, sessions, into); },
        [this](int64_t count) { ShowMessageBox(this, fmt::format("Added {} cookies!", ToHumanInt(count))); },
        {.finally = [this] { RefreshList(); },
         .on_error =
             [this](const std::exception_ptr& error) {
                 ShowException(error);
                 ShowMessageBox(this,
                                "It looks like that cookies.txt failed to load. Unfortunately, not all formats are "
                                "supported (for now!).");
             }});
}

}  // namespace tarvel::client
