#include "client/gui/widgets/toolkit/WindowHelpers.h"

#include <algorithm>
#include <unordered_map>

#include <gtk/gtk.h>
#include <wx/bmpbuttn.h>
#include <wx/bookctrl.h>
#include <wx/dialog.h>

#include "client/gui/widgets/toolkit/Scrolling.h"
#include "client/gui/widgets/toolkit/WxText.h"

namespace tarvel::client {

namespace {

// What lives exactly as long as a window. It deletes itself with the window.
class Attachments final : public wxTrackerNode {
public:
    static Attachments& Of(wxWindow* window) {
        Attachments*& attachments = GetAll()[window];
        if (!attachments) attachments = new Attachments(window);
        return *attachments;
    }

    const std::shared_ptr<const void> token = std::make_shared<int>();
    std::vector<std::shared_ptr<void>> objects;

private:
    explicit Attachments(wxWindow* window) : window_(window) { window->AddNode(this); }

    static std::unordered_map<wxWindow*, Attachments*>& GetAll() {
        static auto* all = new std::unordered_map<wxWindow*, Attachments*>;  // windows may outlive static objects
        return *all;
    }

    void OnObjectDestroy() override {
        GetAll().erase(window_);
        delete this;
    }

    wxWindow* const window_;
};

}  // namespace

wxSize ConvertTextToPixels(const wxWindow* window, wxSize columns_and_rows) {
    return {ConvertTextToPixelWidth(window, columns_and_rows.x),
            static_cast<int>(columns_and_rows.y * window->GetCharHeight() * MAGIC_TEXT_PADDING)};
}

int ConvertTextToPixelWidth(const wxWindow* window, int columns) {
    return static_cast<int>(columns * window->GetCharWidth() * MAGIC_TEXT_PADDING);
}

void SetMinSizeInCharacters(wxWindow* window, int columns, int rows) {
    wxSize size = window->GetMinSize();
    window->SetMinSize(wxDefaultSize);
    // The best size of a list or a multi-line box follows its content, which may scroll.
    const bool scrolls = rows >= 0;
    const wxSize needed = scrolls ? wxSize(48, 48) : window->GetBestSize();
    const wxSize wanted = ConvertTextToPixels(window, {columns, rows});
    if (columns >= 0) size.x = std::max(wanted.x, needed.x);
    if (rows >= 0) size.y = std::max(wanted.y, needed.y);
    window->SetMinSize(size);
}

wxPoint ClientToScreen(wxWindow* window, wxPoint position) {
    if (!window->IsShownOnScreen()) return {50, 50};
    return window->ClientToScreen(position);
}

wxWindow* GetTLP(wxWindow* window) {
    return wxGetTopLevelParent(window);
}

wxWindow* GetFocusTLP() {
    return GetTLP(wxWindow::FindFocus());
}

std::vector<wxWindow*> GetTLPParents(wxWindow* window) {
    std::vector<wxWindow*> parents;
    wxWindow* tlp = GetTLP(window);
    for (wxWindow* parent = tlp ? tlp->GetParent() : nullptr; parent; parent = parent->GetParent())
        parents.push_back(parent);
    return parents;
}

wxWindow* GetXYTopTLP(wxPoint screen_position) {
    wxWindow* top = nullptr;
    for (wxWindow* window : wxTopLevelWindows) {
        if (!window->IsShown() || !window->GetScreenRect().Contains(screen_position)) continue;
        if (!top || IsWXAncestor(window, top, true)) top = window;
    }
    return top;
}

bool IsWXAncestor(wxWindow* child, wxWindow* ancestor, bool through_tlws) {
    for (wxWindow* window = child; window; window = window->GetParent()) {
        if (window == ancestor) return true;
        if (window->IsTopLevel() && !through_tlws) break;
    }
    return false;
}

bool TLPHasFocus(wxWindow* window) {
    return window && GetTLP(window) == GetFocusTLP();
}

bool WindowHasFocus(wxWindow* window) {
    return window && window == wxWindow::FindFocus();
}

bool WindowOrAnyTLPChildHasFocus(wxWindow* window) {
    return IsWXAncestor(wxWindow::FindFocus(), window, true);
}

bool WindowOrSameTLPChildHasFocus(wxWindow* window) {
    return IsWXAncestor(wxWindow::FindFocus(), window);
}

bool IsInModalDialog(wxWindow* window) {
    auto* dialog = dynamic_cast<wxDialog*>(GetTLP(window));
    return dialog && dialog->IsModal();
}

int NotebookScreenToHitTest(wxBookCtrlBase* notebook, wxPoint screen_position) {
    // The toolkit's hit test knows only a tab's label, so the nearest label within the padding counts.
    const wxPoint position = notebook->ScreenToClient(screen_position);
    for (int distance = 0; distance <= 16; distance += 2) {
        for (wxPoint step : {wxPoint(-1, 0), wxPoint(1, 0), wxPoint(0, -1), wxPoint(0, 1), wxPoint(-1, -1),
                             wxPoint(1, -1), wxPoint(-1, 1), wxPoint(1, 1)}) {
            const wxPoint probe = position + wxPoint(step.x * distance, step.y * std::min(distance, 6));
            if (int index = notebook->HitTest(probe); index != wxNOT_FOUND) return index;
        }
    }
    return wxNOT_FOUND;
}

void SetBitmapButtonBitmap(wxBitmapButton* button, const wxBitmap& bitmap) {
    if (!button->GetBitmap().IsSameAs(bitmap)) button->SetBitmap(bitmap);
}

std::weak_ptr<const void> GetWindowToken(wxWindow* window) {
    return Attachments::Of(window).token;
}

void KeepWithWindow(wxWindow* window, std::shared_ptr<void> object) {
    Attachments::Of(window).objects.push_back(std::move(object));
}

void SetFocusLater(wxWindow* window) {
    window->CallAfter([window] { window->SetFocus(); });
}

void IgnoreWheelUnlessFocused(wxWindow* control) {
    control->Bind(wxEVT_MOUSEWHEEL, [control](wxMouseEvent& event) {
        if (WindowOrSameTLPChildHasFocus(control)) return event.Skip();
        ScrollPanelAround(control, event);
    });
}

void SetToolTipText(wxWindow* window, std::string_view text) {
    const wxString old_text = window->GetToolTipText();
    for (wxWindow* child : window->GetChildren()) {
        if (!child->IsTopLevel() && (!child->GetToolTip() || child->GetToolTipText() == old_text))
            SetToolTipText(child, text);
    }
    if (text.empty()) {
        window->UnsetToolTip();
    } else {
        window->SetToolTip(ToWx(text));
    }
}

void FillUntilPainted(wxTopLevelWindow* window) {
    const auto fill = [](GtkWidget* widget, wxTopLevelWindow* appearing) {
        const wxColour colour = appearing->GetBackgroundColour();
        G_GNUC_BEGIN_IGNORE_DEPRECATIONS
        gdk_window_set_background_rgba(gtk_widget_get_window(widget), colour);
        G_GNUC_END_IGNORE_DEPRECATIONS
    };
    g_signal_connect(window->GetHandle(), "map", G_CALLBACK(+fill), window);
}

void PaintAsActive(wxTopLevelWindow* window) {
    const auto keep_colours = [](GtkWidget* widget, GdkEventWindowState* event) -> gboolean {
        if (!gtk_window_get_accept_focus(GTK_WINDOW(widget)))
            event->changed_mask = static_cast<GdkWindowState>(event->changed_mask & ~GDK_WINDOW_STATE_FOCUSED);
        return false;
    };
    g_signal_connect(window->GetHandle(), "window-state-event", G_CALLBACK(+keep_colours), nullptr);
}

void KeepShownStateRight(wxTopLevelWindow* window) {
    const auto correct = [](GtkWidget* widget, GdkEvent*, wxTopLevelWindow* appeared) -> gboolean {
        if (!gtk_widget_get_visible(widget)) appeared->wxWindowBase::Show(false);
        return false;
    };
    g_signal_connect_after(window->GetHandle(), "map-event", G_CALLBACK(+correct), window);  // after the toolkit's own
}

}  // namespace tarvel::client
