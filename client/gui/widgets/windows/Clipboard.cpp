#include "client/gui/widgets/windows/Clipboard.h"

#include <gtk/gtk.h>
#include <wx/app.h>
#include <wx/clipbrd.h>
#include <wx/dataobj.h>
#include <wx/evtloop.h>

#include "client/gui/widgets/toolkit/WxText.h"
#include "client/gui/widgets/windows/DesktopDialogs.h"
#include "foundation/base/Clock.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

constexpr const char* NO_PERMISSION = "I could not get permission to access the clipboard.";
constexpr double SECONDS_FOR_TEXT = 5;

void SetClipboard(std::unique_ptr<wxDataObject> data, std::string_view failure_message) {
    if (wxClipboardLocker locker; !!locker && wxTheClipboard->SetData(data.release())) return;
    // A subscriber that waited for the user would hold up all other topics.
    wxTheApp->CallAfter([text = std::string(failure_message)] { ShowMessageBox(nullptr, text); });
}

// GNOME's, Xfce's and MATE's file managers paste nothing from a plain list of files.
wxDataObjectSimple* MakeFilesToCopy(const char* format, const std::vector<std::filesystem::path>& paths) {
    std::string text = "copy";
    for (const auto& path : paths) {
        char* uri = g_filename_to_uri(path.c_str(), nullptr, nullptr);
        if (uri) text.append("\n").append(uri);
        g_free(uri);
    }
    auto* data = new wxCustomDataObject(wxDataFormat(format));
    data->SetData(text.size(), text.data());
    return data;
}

}  // namespace

void ToClipboard(const ClipboardData& data) {
    if (auto text = std::get_if<std::string>(&data))
        return SetClipboard(std::make_unique<wxTextDataObject>(ToWx(*text)), NO_PERMISSION);

    const auto& paths = std::get<std::vector<std::filesystem::path>>(data);
    auto* files = new wxFileDataObject;
    std::vector<std::string> lines;
    for (const auto& path : paths) {
        lines.push_back(path.string());
        files->AddFile(ToWx(lines.back()));
    }
    auto all = std::make_unique<wxDataObjectComposite>();
    all->Add(files, true);
    for (const char* format : {"x-special/gnome-copied-files", "x-special/mate-copied-files"}) {
        all->Add(MakeFilesToCopy(format, paths));
    }
    all->Add(new wxTextDataObject(ToWx(JoinTexts(lines, "\n"))));
    SetClipboard(std::move(all), "Could not get permission to access the clipboard!");
}

void BitmapToClipboard(const wxBitmap& bitmap) {
    SetClipboard(std::make_unique<wxBitmapDataObject>(bitmap), NO_PERMISSION);
}

void RequestClipboardText(ClipboardTextCallback callback) {
    const auto receive = +[](GtkClipboard*, const char* text, gpointer data) {
        const std::unique_ptr<ClipboardTextCallback> owned(static_cast<ClipboardTextCallback*>(data));
        (*owned)(text ? std::optional<std::string>(text) : std::nullopt);
    };
    gtk_clipboard_request_text(gtk_clipboard_get(GDK_SELECTION_CLIPBOARD), receive,
                               new ClipboardTextCallback(std::move(callback)));
}

// The toolkit's wxClipboard::GetData waits for up to a minute, and no event is handled meanwhile.
std::string GetClipboardText() {
    struct Answer {
        bool has_come = false;
        std::optional<std::string> text;
    };
    const auto answer = std::make_shared<Answer>();
    RequestClipboardText([answer](std::optional<std::string> text) { *answer = {true, std::move(text)}; });
    const double end = GetUptime() + SECONDS_FOR_TEXT;
    while (!answer->has_come && GetUptime() < end) {
        wxEventLoopBase::GetActive()->YieldFor(wxEVT_CATEGORY_CLIPBOARD);
        if (!answer->has_come) g_usleep(1000);
    }
    // Meanwhile the toolkit stops its idle handler, and with it the delivery of posted calls.
    wxWakeUpIdle();
    if (!answer->has_come) throw DataMissing("The program that you copied from gives no answer.");
    if (!answer->text) throw DataMissing("No text on the clipboard!");
    return std::move(*answer->text);
}

}  // namespace tarvel::client
