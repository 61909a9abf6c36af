#include "client/gui/widgets/base/Clipboard.h"

#include <wx/app.h>
#include <wx/clipbrd.h>
#include <wx/dataobj.h>

#include "client/gui/widgets/base/DesktopDialogs.h"
#include "client/gui/widgets/base/WxText.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

constexpr const char* NO_PERMISSION = "I could not get permission to access the clipboard.";

void SetClipboard(std::unique_ptr<wxDataObject> data, std::string_view failure_message) {
    if (wxClipboardLocker locker; !!locker && wxTheClipboard->SetData(data.release())) return;
    // A subscriber that waited for the user would hold up all other topics.
    wxTheApp->CallAfter([text = std::string(failure_message)] { ShowMessageBox(nullptr, text); });
}

}  // namespace

void ToClipboard(const ClipboardData& data) {
    if (auto text = std::get_if<std::string>(&data))
        return SetClipboard(std::make_unique<wxTextDataObject>(ToWx(*text)), NO_PERMISSION);

    auto* files = new wxFileDataObject;
    std::vector<std::string> lines;
    for (const auto& path : std::get<std::vector<std::filesystem::path>>(data)) {
        lines.push_back(path.string());
        files->AddFile(ToWx(lines.back()));
    }
    auto both = std::make_unique<wxDataObjectComposite>();
    both->Add(files, true);
    both->Add(new wxTextDataObject(ToWx(JoinTexts(lines, "\n"))));
    SetClipboard(std::move(both), "Could not get permission to access the clipboard!");
}

void BitmapToClipboard(const wxBitmap& bitmap) {
    SetClipboard(std::make_unique<wxBitmapDataObject>(bitmap), NO_PERMISSION);
}

std::string GetClipboardText() {
    wxClipboardLocker locker;
    if (!locker) throw TarvelException(NO_PERMISSION);
    wxTextDataObject data;
    const bool has_text = wxTheClipboard->GetData(data);
    // While it waits for the text, the toolkit stops its idle handler, and with it the delivery of posted calls.
    wxWakeUpIdle();
    if (!has_text) throw DataMissing("No text on the clipboard!");
    return FromWx(data.GetText());
}

}  // namespace tarvel::client
