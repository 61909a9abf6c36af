#include "client/gui/widgets/dialogs/ShowKeys.h"

#include <fmt/format.h>

#include "client/controller/GUIThread.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/presses/KeyWindow.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "foundation/base/text/Text.h"
#include "foundation/runtime/system/FileCopies.h"

namespace tarvel::client {

ShowKeys::ShowKeys(Kind kind, const std::vector<Bytes>& keys)
    : Frame(nullptr, kind == Kind::REGISTRATION ? "registration keys" : "access keys", false) {
    std::vector<std::string> lines;
    for (const Bytes& key : keys)
        lines.push_back(fmt::format("{}{}", kind == Kind::REGISTRATION ? "r" : "", key.ToHex()));
    const std::string text = JoinTexts(lines, "\n");

    auto* panel = new wxPanel(this);
    auto* box = new SaneMultilineTextCtrl(panel, text, wxTE_READONLY | wxTE_DONTWRAP, {74, 10});
    box->SetFont(wxFontInfo(GetFont().GetFractionalPointSize()).Family(wxFONTFAMILY_TELETYPE));
    auto* save = new BetterButton(panel, "save to file", [this, text] {
        if (auto path = ChooseSaveFile(this, "Select where to save the keys.", "keys.txt"))
            WriteFile(*path, Bytes(text));
    });
    auto* done = new BetterButton(panel, "done", [this] { Close(); });
    panel->SetSizer(Column({Grow(box), ButtonRow({save, done})}));
    SetSizer(Column({Grow(panel)}));
    SetMinClientSize(GetSizer()->GetMinSize());
    SetClientSize(GetSizer()->GetMinSize());
    Centre();
    NoteOpening(this);
    Show();
}

void ShowKeys::Post(Kind kind, std::vector<Bytes> keys) {
    GUIContext::Current().gui_thread().Post([kind, keys = std::move(keys)] { new ShowKeys(kind, keys); });
}

}  // namespace tarvel::client
