#pragma once

#include <wx/listbox.h>

#include "client/gui/widgets/controls/Choices.h"
#include "client/gui/widgets/controls/Kit.h"
#include "tests/support/gui/PagesTest.h"

// Steps that the tests of the downloader editors take again and again.

namespace tarvel::test {

using Steps = std::function<void(wxDialog&)>;

// The control to the right of a label in a grid.
template <class Control = client::TextCtrl>
Control& Field(wxWindow& root, const std::string& label) {
    wxWindow& text = FindControl(root, label);
    const wxSizerItemList& items = text.GetContainingSizer()->GetChildren();
    for (size_t i = 0; i + 1 < items.size(); ++i) {
        if (items[i]->GetWindow() == &text) return dynamic_cast<Control&>(*items[i + 1]->GetWindow());
    }
    throw std::runtime_error("No field follows " + label);
}

inline void Type(wxWindow& root, const std::string& label, const std::string& text) {
    Field(root, label).SetValue(client::ToWx(text));
}

inline void Pick(wxWindow& root, const std::string& label, const std::string& entry) {
    Choose(Field<wxChoice>(root, label), entry);
}

// The titled box.
inline wxWindow& Box(wxWindow& root, const std::string& title) {
    return *FindControl(root, title).GetParent();
}

inline void TurnTo(wxWindow& root, const std::string& page) {
    for (wxNotebook* book : FindAll<wxNotebook>(root)) {
        for (size_t i = 0; i < book->GetPageCount(); ++i) {
            if (book->GetPageText(i) == page) return void(book->SetSelection(i));
        }
    }
    throw std::runtime_error("No page " + page);
}

inline void SelectLine(wxWindow& root, int line) {
    auto& list = Find<wxListBox>(root);
    list.SetSelection(line);
    wxCommandEvent event(wxEVT_LISTBOX, list.GetId());
    list.ProcessWindowEvent(event);
}

inline void ApplyNextDialog(Steps steps = [](wxDialog&) {}) {
    OnNextDialog([steps = std::move(steps)](wxDialog& dialog) {
        steps(dialog);
        Click(dialog, "apply");
    });
}

// Presses the button, takes the steps in the dialog that it opens, and applies that.
inline void InDialogOf(wxWindow& root, const std::string& button, Steps steps) {
    ApplyNextDialog(std::move(steps));
    Click(root, button);
}

inline void EnterInNextDialog(std::string expected_text, std::string text) {
    OnNextDialog([=](wxDialog& dialog) {
        EXPECT_THAT(GetTexts(dialog), testing::HasSubstr(expected_text));
        Find<wxTextCtrl>(dialog).SetValue(client::ToWx(text));
        Click(dialog, "ok");
    });
}

inline void SelectInNextDialog(std::string entry) {
    ApplyNextDialog([=](wxDialog& dialog) { EXPECT_TRUE(Find<wxListBox>(dialog).SetStringSelection(entry)) << entry; });
}

inline std::string WaitForMessageBox() {
    std::vector<std::string> messages;
    EXPECT_TRUE(WaitFor([&] { return !(messages = TakeMessageBoxes()).empty(); }));
    return messages.empty() ? "" : messages.back();
}

// Presses "test parse", and returns what the last text box then shows.
inline std::string TestParse(wxWindow& root) {
    wxControl& button = FindControl(root, "test parse");
    Click(button);
    EXPECT_TRUE(WaitFor([&] { return button.IsEnabled(); }));
    return FindAll<client::TextCtrl>(*button.GetParent()).back()->GetText();
}

}  // namespace tarvel::test
