#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "foundation/base/Bytes.h"
#include "foundation/base/model/Enumerations.h"

class wxWindow;

// Questions that take one line to ask. Each runs a modal dialog; the parent may be null. GUI thread only.

namespace tarvel::client {

struct YesNoOptions {
    std::string title = "Are you sure?";
    std::string yes_label = "yes";
    std::string no_label = "no";
    std::optional<double> auto_yes_time = {};  // seconds until the dialog answers by itself
    std::optional<double> auto_no_time = {};
    // Say so at each question whose "yes" cannot be taken back: neither by an undo, the trash or the "cancel" of a
    // dialog, nor by doing it the other way round. Enter then does nothing. It answers "yes" to all other questions.
    bool focus_no = false;
};

// These return wxID_YES, wxID_NO, or wxID_CANCEL for Escape and the close box.
int GetYesNo(wxWindow* parent, std::string_view message, const YesNoOptions& options = {});
// These two take no answer until the user has neither clicked nor pressed a key for a second.
int GetFinishFilteringAnswer(wxWindow* parent, std::string_view label);        // commit, forget, back to filtering
int GetInterstitialFilteringAnswer(wxWindow* parent, std::string_view label);  // commit and continue, go back

// Whether GetYesNo answers yes.
bool Confirm(wxWindow* parent, std::string_view message, const YesNoOptions& options = {});

// "Remove all 23 selected?"
bool ConfirmRemoval(wxWindow* parent, size_t count, const YesNoOptions& options = {});

struct TextEntryOptions {
    std::string default_text = {};
    bool allow_blank = false;
    std::vector<std::string> suggestions = {};  // a button for each
    std::optional<int> max_chars = {};
    bool password = false;
    std::string title = "enter text";
};

// Runs a DialogTextEntry. Nullopt on cancel, as in all that follow.
std::optional<std::string> EnterText(wxWindow* parent, std::string_view message, const TextEntryOptions& options = {});

// These return an index into the labels.
std::optional<size_t> GetYesYesNoIndex(wxWindow* parent, std::string_view message,
                                       const std::vector<std::string>& yes_labels, std::string_view no_label = "no",
                                       std::string_view title = "Are you sure?");
std::optional<size_t> SelectIndexFromList(wxWindow* parent, std::string_view title,
                                          const std::vector<std::string>& labels,
                                          std::optional<size_t> index_to_select = std::nullopt, bool sort = true);
std::optional<size_t> SelectIndexFromButtons(
    wxWindow* parent, std::string_view title,
    const std::vector<std::pair<std::string, std::string>>& labels_and_tooltips);

template <class T>
using LabelledValues = std::vector<std::pair<std::string, T>>;

template <class T>
std::vector<std::string> GetLabels(const LabelledValues<T>& choices) {
    std::vector<std::string> labels;
    for (const auto& choice : choices) labels.push_back(choice.first);
    return labels;
}

// Runs a DialogYesYesNo, and returns the value of the yes button that was pressed:
//     GetYesYesNo<bool>(this, "Add or remove?", {{"add", true}, {"remove", false}}, "forget it")
template <class T>
std::optional<T> GetYesYesNo(wxWindow* parent, std::string_view message, const LabelledValues<T>& yes_choices,
                             std::string_view no_label = "no", std::string_view title = "Are you sure?") {
    auto index = GetYesYesNoIndex(parent, message, GetLabels(yes_choices), no_label, title);
    return index ? std::optional<T>(yes_choices[*index].second) : std::nullopt;
}

struct SelectOptions {
    std::optional<size_t> index_to_select = {};  // in the choices as they are given
    bool sort = true;
};

template <class T>
std::optional<T> SelectFromList(wxWindow* parent, std::string_view title, const LabelledValues<T>& choices,
                                const SelectOptions& options = {}) {
    auto index = SelectIndexFromList(parent, title, GetLabels(choices), options.index_to_select, options.sort);
    return index ? std::optional<T>(choices[*index].second) : std::nullopt;
}

template <class T>
struct ButtonChoice {
    std::string label;
    T value;
    std::string tooltip = {};
};

template <class T>
std::optional<T> SelectFromListButtons(wxWindow* parent, std::string_view title,
                                       const std::vector<ButtonChoice<T>>& choices) {
    std::vector<std::pair<std::string, std::string>> buttons;
    for (const auto& choice : choices) buttons.emplace_back(choice.label, choice.tooltip);
    auto index = SelectIndexFromButtons(parent, title, buttons);
    return index ? std::optional<T>(choices[*index].value) : std::nullopt;
}

struct ServiceCandidates {
    std::vector<ServiceType> service_types = {};               // none: all
    std::optional<std::vector<ServiceKey>> service_keys = {};  // in place of the types
    std::vector<ServiceKey> unallowed = {};
};

// Asks only when there are several candidates.
std::optional<ServiceKey> SelectServiceKey(wxWindow* parent, const ServiceCandidates& candidates = {});

}  // namespace tarvel::client
