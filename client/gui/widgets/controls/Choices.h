#pragma once

#include <algorithm>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include <wx/checklst.h>
#include <wx/choice.h>
#include <wx/panel.h>

#include "client/gui/widgets/controls/Containers.h"

class wxRadioButton;

// Controls whose entries each have a label and a value:
//
//     unit_ = new BetterChoice<int>(this, {{"minutes", 60}, {"hours", 3600}}, 3600);
//     unit_->OnChange([this] { Show(unit_->GetValue()); });
//
// OnChange adds a callback for changes made by the user. GUI thread only.

namespace tarvel::client {

template <class T>
using Choices = std::vector<std::pair<std::string, T>>;

// ---- the parts that do not depend on the type of the values

class ChoiceBase : public wxChoice {
public:
    void OnChange(std::function<void()> callback);
    // Lets the control be as narrow as this many characters; a longer label is then cut while the list is closed.
    void AllowNarrow(int columns);

protected:
    explicit ChoiceBase(wxWindow* parent);
    void AppendLabel(std::string_view label);
    size_t GetIndexOrFirst() const;  // throws DataMissing without entries
    wxSize DoGetBestSize() const override;

private:
    std::optional<int> narrow_width_;
};

class CheckListBoxBase : public wxCheckListBox {
public:
    void OnChange(std::function<void()> callback);

protected:
    explicit CheckListBoxBase(wxWindow* parent);
    void AppendLabel(std::string_view label, bool checked);
};

class RadioButtonsBase : public wxPanel {
public:
    void OnChange(std::function<void()> callback);
    size_t GetSelection() const;
    void SetSelection(size_t index);

protected:
    RadioButtonsBase(wxWindow* parent, wxOrientation orientation);
    void AppendLabel(std::string_view label);

private:
    std::vector<wxRadioButton*> buttons_;
};

// A drop-down list. The first entry is selected until another one is.
template <class T>
class BetterChoice : public ChoiceBase {
public:
    explicit BetterChoice(wxWindow* parent, const Choices<T>& choices = {}) : ChoiceBase(parent) {
        SetChoices(choices);
    }
    BetterChoice(wxWindow* parent, const Choices<T>& choices, const T& value) : BetterChoice(parent, choices) {
        SetValue(value);
    }

    void Append(std::string_view label, T value) {
        values_.push_back(std::move(value));
        AppendLabel(label);
    }
    void SetChoices(const Choices<T>& choices) {
        Clear();
        for (const auto& [label, value] : choices) Append(label, value);
    }

    T GetValue() const { return values_[GetIndexOrFirst()]; }
    std::optional<T> FindValue() const { return values_.empty() ? std::nullopt : std::optional<T>(GetValue()); }

    // Selects the first entry with this value. If there is none, it selects the first entry and returns false.
    bool SetValue(const T& value) {
        auto found = std::find(values_.begin(), values_.end(), value);
        if (!values_.empty()) SetSelection(found == values_.end() ? 0 : static_cast<int>(found - values_.begin()));
        return found != values_.end();
    }

protected:
    void DoClear() override {
        values_.clear();
        ChoiceBase::DoClear();
    }

private:
    std::vector<T> values_;
};

// A list with a tick box in each row.
template <class T>
class BetterCheckListBox : public CheckListBoxBase {
public:
    explicit BetterCheckListBox(wxWindow* parent, const Choices<T>& choices = {}) : CheckListBoxBase(parent) {
        for (const auto& [label, value] : choices) Append(label, value);
    }

    void Append(std::string_view label, T value, bool checked = false) {
        values_.push_back(std::move(value));
        AppendLabel(label, checked);
    }
    const std::vector<T>& GetValues() const { return values_; }  // of all rows

    std::vector<T> GetChecked() const {
        std::vector<T> checked;
        for (unsigned i = 0; i < values_.size(); ++i) {
            if (IsChecked(i)) checked.push_back(values_[i]);
        }
        return checked;
    }
    template <class Values = std::vector<T>>
    void SetCheckedData(const Values& checked) {
        for (unsigned i = 0; i < values_.size(); ++i)
            Check(i, std::find(checked.begin(), checked.end(), values_[i]) != checked.end());
    }

protected:
    void DoClear() override {
        values_.clear();
        CheckListBoxBase::DoClear();
    }

private:
    std::vector<T> values_;
};

// A row or a column of radio buttons, at least one. The first is selected at the start.
template <class T>
class BetterRadioBox : public RadioButtonsBase {
public:
    BetterRadioBox(wxWindow* parent, const Choices<T>& choices, wxOrientation orientation = wxHORIZONTAL)
        : RadioButtonsBase(parent, orientation) {
        for (const auto& [label, value] : choices) {
            values_.push_back(value);
            AppendLabel(label);
        }
    }

    T GetValue() const { return values_.at(GetSelection()); }
    void SetValue(const T& value) {  // an unknown value changes nothing
        SetSelection(static_cast<size_t>(std::find(values_.begin(), values_.end(), value) - values_.begin()));
    }

private:
    std::vector<T> values_;
};

// A column of radio buttons in a titled box.
template <class T>
class RadioBox : public StaticBox {
public:
    RadioBox(wxWindow* parent, std::string_view title, const Choices<T>& choices, size_t initial_index = 0)
        : StaticBox(parent, title), buttons_(new BetterRadioBox<T>(this, choices, wxVERTICAL)) {
        Add(buttons_);
        SetSelection(initial_index);
    }

    T GetSelectedClientData() const { return buttons_->GetValue(); }
    void SetSelection(size_t index) { buttons_->SetSelection(index); }

private:
    BetterRadioBox<T>* const buttons_;
};

}  // namespace tarvel::client
