#include "tests/support/gui/LayoutCheck.h"

#include <fmt/format.h>
#include <fmt/ranges.h>
#include <gtest/gtest.h>
#include <wx/bookctrl.h>
#include <wx/popupwin.h>
#include <wx/spinctrl.h>
#include <wx/wx.h>

#include "tests/support/gui/Toolkit.h"

namespace tarvel::test {

namespace {

constexpr int TOLERANCE = 4;  // pixels

template <class... Kinds>
bool Is(const wxWindow& window) {
    return (dynamic_cast<const Kinds*>(&window) || ...);
}

std::string Describe(const wxWindow& window) {
    const wxRect rect = window.GetRect();
    return fmt::format("{} \"{}\" ({}x{} at {},{})", wxString(window.GetClassInfo()->GetClassName()).utf8_string(),
                       window.GetLabel().Left(40).utf8_string(), rect.width, rect.height, rect.x, rect.y);
}

bool IsCutOff(wxWindow& window) {
    if (auto* label = dynamic_cast<wxStaticText*>(&window); label && label->IsEllipsized()) return false;
    if (!Is<wxStaticText, wxAnyButton, wxCheckBox, wxRadioButton, wxChoice, wxSpinCtrl, wxSpinCtrlDouble>(window)) {
        return false;
    }
    window.InvalidateBestSize();
    const wxSize missing = window.GetBestSize() - window.GetSize();
    // A choice shortens a long entry with an ellipsis, so it may be given a minimum width of its own.
    const bool may_be_narrow = Is<wxChoice>(window) && window.GetMinWidth() > 0;
    return (missing.x > TOLERANCE && !may_be_narrow) || missing.y > TOLERANCE;
}

void Walk(wxWindow& parent, std::vector<std::string>& faults) {
    auto* book = dynamic_cast<wxBookCtrlBase*>(&parent);
    std::vector<wxWindow*> placed;
    for (wxWindow* child : parent.GetChildren()) {
        if (!child->IsShown() || child->IsTopLevel() || Is<wxStatusBar, wxMenuBar, wxPopupWindow>(*child)) continue;
        if (book && book->FindPage(child) != wxNOT_FOUND && child != book->GetCurrentPage()) continue;
        if (Is<wxStaticText>(*child) && child->GetLabel().empty()) continue;
        auto fail = [&](std::string_view what) { faults.push_back(fmt::format("{} {}", Describe(*child), what)); };

        const wxRect rect = child->GetRect();
        if (rect.IsEmpty()) {
            // A panel whose children are all hidden takes no room.
            if (Is<wxControl>(*child) || !child->GetBestSize().IsFullySpecified() ||
                (child->GetSizer() && !wxRect(child->GetSizer()->GetMinSize()).IsEmpty())) {
                fail("is empty");
            }
            continue;
        }
        if (IsCutOff(*child)) fail(fmt::format("needs {}x{}", child->GetBestSize().x, child->GetBestSize().y));
        if (child->GetName() != "overlay" && !book) {
            if (parent.GetSizer() && !child->GetContainingSizer()) fail("is in no sizer");
            if (!Is<wxScrollHelperBase>(parent) && !wxRect(parent.GetSize()).Inflate(TOLERANCE).Contains(rect)) {
                fail(fmt::format("lies outside {}", Describe(parent)));
            }
            if (!Is<wxStaticBox>(*child)) {  // which may frame its siblings
                for (wxWindow* sibling : placed) {
                    if (sibling->GetRect().Deflate(1).Intersects(rect)) fail("overlaps " + Describe(*sibling));
                }
                placed.push_back(child);
            }
        }
        if (!Is<wxControl>(*child) || Is<wxStaticBox, wxBookCtrlBase>(*child)) Walk(*child, faults);
    }
}

}  // namespace

std::vector<std::string> FindLayoutFaults(wxWindow& window) {
    std::vector<std::string> faults;
    if (window.IsTopLevel() && (window.GetSize().x > 1366 + TOLERANCE || window.GetSize().y > 768 + TOLERANCE)) {
        faults.push_back(Describe(window) + " is larger than 1366x768");
    }
    Walk(window, faults);
    return faults;
}

void CheckLayout(wxWindow& window) {
    wxWeakRef<wxWindow> alive = &window;
    WaitUntilPainted(window);
    // On a busy machine the window manager may not have answered the last resize yet.
    if (WaitFor([&] { return !alive || !alive->IsShown() || FindLayoutFaults(window).empty(); }, 3)) return;
    const std::string name = fmt::format("layout fault {}", window.GetId());
    Screenshot(window, name);
    ADD_FAILURE() << fmt::format("The layout of {} is wrong (see screenshots/{}.png):\n  {}", Describe(window), name,
                                 fmt::join(FindLayoutFaults(window), "\n  "));
}

}  // namespace tarvel::test
