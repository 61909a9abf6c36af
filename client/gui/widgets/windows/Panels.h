#pragma once

#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include <wx/scrolwin.h>

#include "client/gui/widgets/windows/Geometry.h"
#include "client/gui/widgets/windows/WindowTasks.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/serialisation/Json.h"

// The contents of dialogs and child frames; see Dialogs.h and Frames.h for how to open them. A panel refuses to close
// by throwing VetoException, whose text is shown unless it is empty. GUI thread only.

namespace tarvel::client {

// Scrolls when its window is smaller than the minimum of its sizer.
class ResizingScrolledPanel : public wxScrolledWindow {
public:
    explicit ResizingScrolledPanel(wxWindow* parent);

    // False keeps the dialog open without a message.
    virtual bool CanCancel() { return true; }
    // Whether the user would lose work by cancelling. The dialog then asks first.
    virtual bool HasChanges() { return false; }
    virtual bool CanOK() { return true; }
    virtual void TryToClose() {}          // may veto; asked by DialogNullipotent and by frames
    virtual void CleanBeforeDestroy() {}  // stop timers and jobs here

    wxSize GetContentSize() const;  // the size at which nothing scrolls
    void OKOnEnterInNumbers();      // for small dialogs; text boxes have TextCtrl::OnEnter

protected:
    void OKParent();  // asks the window to close as if OK were pressed, after the current event
    wxSize DoGetBestSize() const override;
    bool ShouldScrollToChildOnFocus(wxWindow*) override { return false; }

private:
    void EventSizeChanged(wxCommandEvent& event);
};

// Lays out a dialog or frame as the panel above the buttons (which may be null), gives it its initial geometry, and
// lets it grow with the panel.
void HostPanel(wxTopLevelWindow* window, FrameName frame_key, ResizingScrolledPanel* panel, wxSizer* buttons);

// What DialogEdit needs of a ChoicePanel of any value type.
class ChoicePanelBase : public ResizingScrolledPanel {
public:
    using ResizingScrolledPanel::ResizingScrolledPanel;

    virtual void KeepValue() = 0;  // calls GetValue and keeps the result
    void KeepFirstDescription() { first_description_ = Describe(); }
    bool HasChanges() final { return Describe() != first_description_; }

protected:
    // Equal texts stand for equal values. May veto.
    virtual std::string DescribeValue() { return {}; }

    // For a GetValue that has to look at drives, which may keep whoever looks waiting: vetoes, and has a worker run the
    // check. Unless that throws, the dialog closes afterwards as if OK were pressed again, and this then returns, as
    // the same subject is checked once. The check asks the user through the poster.
    void CheckOnWorker(const std::string& subject, std::function<void(const WindowTasks::Poster&)> check);

private:
    std::string Describe();

    std::string first_description_;
    std::optional<std::string> checked_subject_;
    WindowTasks check_tasks_{this};
};

// Lets the user choose a value, which costs no work to do again.
template <class T>
class ChoicePanel : public ChoicePanelBase {
public:
    using Value = T;
    using ChoicePanelBase::ChoicePanelBase;

    // Called once for each press of "apply", so it may ask questions.
    virtual T GetValue() = 0;

    void KeepValue() final { kept_value_.emplace(GetValue()); }
    std::optional<T> TakeKeptValue() { return std::exchange(kept_value_, std::nullopt); }

private:
    std::optional<T> kept_value_;
};

// Whether ToJson takes the type. A container of other types looks as if it did.
template <class T>
inline constexpr bool IS_PLAIN_DATA = requires { sizeof(JsonTraits<T>); };
template <class T>
inline constexpr bool IS_PLAIN_DATA<std::vector<T>> = IS_PLAIN_DATA<T>;
template <class K, class V>
inline constexpr bool IS_PLAIN_DATA<std::pair<K, V>> = IS_PLAIN_DATA<K> && IS_PLAIN_DATA<V>;
template <class K, class V>
inline constexpr bool IS_PLAIN_DATA<std::map<K, V>> = IS_PLAIN_DATA<K> && IS_PLAIN_DATA<V>;

template <class T>
std::string DescribeData(const T& value) {
    return DumpJson(ToJson(value));
}
// The order does not count, because a click on a column of a list changes it.
template <class T>
std::string DescribeData(const std::vector<T>& values) {
    std::set<std::string> texts;
    for (const T& value : values) texts.insert(DescribeData(value));
    return DescribeData(texts);
}

// Edits a value. It never changes the object that it was given: GetValue builds a new one, or vetoes. The dialog does
// not drop a changed value without a question.
template <class T>
class EditPanel : public ChoicePanel<T> {
public:
    using ChoicePanel<T>::ChoicePanel;

protected:
    // Override it if GetValue asks questions or is slow, or returns something that is not plain data: of that, only
    // what stands in the panel's own text boxes is compared.
    std::string DescribeValue() override {
        const T value = this->GetValue();
        if constexpr (requires { value.DumpToString(); }) {
            return value.DumpToString();
        } else if constexpr (IS_PLAIN_DATA<T>) {
            return DescribeData(value);
        } else {
            throw VetoException();
        }
    }
};

// Writes its changes itself.
class ManagePanel : public ResizingScrolledPanel {
public:
    using ResizingScrolledPanel::ResizingScrolledPanel;
    virtual void CommitChanges() = 0;  // or vetoes
    bool HasChanges() override = 0;
};

// Shows something, or acts at once; there is nothing to apply.
class ReviewPanel : public ResizingScrolledPanel {
public:
    using ResizingScrolledPanel::ResizingScrolledPanel;
};

// A review panel that one child fills.
class ReviewSinglePanelPanel : public ReviewPanel {
public:
    using ReviewPanel::ReviewPanel;
    void SetPanel(wxWindow* panel);
};

// The part of EditSingleCtrlPanel that does not depend on the value type.
void FillWithSingleControl(wxWindow* panel, wxWindow* control);
void OKOnCommands(wxWindow* panel, std::set<std::string> actions);

// An edit panel that one control fills. Shortcuts of the set "media" that run one of the given actions press OK.
//
//     DialogEdit dialog(this, "edit notes");
//     auto* panel = new EditSingleCtrlPanel<std::string>(&dialog);
//     panel->SetControl(new SaneMultilineTextCtrl(panel, notes));
//     if (auto edited = dialog.Edit(panel)) …
template <class T>
class EditSingleCtrlPanel : public EditPanel<T> {
public:
    explicit EditSingleCtrlPanel(wxWindow* parent, std::set<std::string> ok_on_these_commands = {})
        : EditPanel<T>(parent) {
        OKOnCommands(this, std::move(ok_on_these_commands));
    }

    template <class Control>
    Control* SetControl(Control* control) {
        if constexpr (requires { T(control->GetText()); }) {
            get_value_ = [control] { return control->GetText(); };
        } else {
            get_value_ = [control] { return control->GetValue(); };
        }
        FillWithSingleControl(this, control);
        return control;
    }

    T GetValue() override { return get_value_(); }

private:
    std::function<T()> get_value_;
};

}  // namespace tarvel::client
