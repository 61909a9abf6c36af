#pragma once

#include <set>
#include <string>

#include "client/core/options/ClientOptions.h"
#include "client/core/options/LegacyOptions.h"
#include "client/gui/manage/options/OptionsPage.h"
#include "client/gui/widgets/controls/Choices.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/inputs/TimeControls.h"
#include "client/gui/widgets/windows/GUIContext.h"

namespace tarvel::client {

// A column of an options page (the page itself, a box or a tab), and the controls that are bound to an option:
//
//     OptionGroup box = page.Box("general");
//     box.Rows({
//         {"network timeout (seconds): ", box.Spin("network_timeout", 3, 300)},
//         {"Confirm client exit: ", box.Tick(&LegacyOptions::confirm_client_exit)},
//     });
//
// A bound control starts with the option's value and writes it back on OK. A group is a copyable handle that is valid
// as long as its page. GUI thread only.
class OptionGroup {
public:
    // Gives `window`, which is the page or an empty panel in it, a new column.
    OptionGroup(OptionsPage& page, wxWindow* window);

    wxWindow* window() const { return window_; }  // the parent of the group's controls
    GUIContext& context() const { return page_.context(); }
    ClientOptions& options() const { return context().options(); }
    const LegacyOptions& legacy() const { return page_.legacy(); }

    // ---- layout. Each call appends to the column.

    void Add(const LayoutItem& item) const { AddToSizer(column_, item); }
    void Note(std::string_view text, int wrap_width = 720) const;
    void Rows(const std::vector<GridRow>& rows) const;
    OptionGroup Box(std::string_view title) const;
    OptionGroup GrowingBox(std::string_view title) const;  // takes the spare height
    void AddTab(BetterNotebook* notebook, std::string_view name, const std::function<void(OptionGroup)>& fill) const;

    // ---- bound controls

    CheckBox* Tick(BooleanOption option, std::string_view label = {}) const;
    CheckBox* Tick(bool LegacyOptions::* option) const;

    SpinCtrl* Spin(IntegerOption option, int64_t min, int64_t max) const;
    // The option holds the shown number times `multiplier`.
    SpinCtrl* Spin(int64_t LegacyOptions::* option, int64_t min, int64_t max, int64_t multiplier = 1) const;

    NoneableSpinCtrl* NoneableSpin(NoneableIntegerOption option, const NoneableSpinOptions& spin) const;
    NoneableSpinCtrl* NoneableSpin(std::optional<int64_t> LegacyOptions::* option,
                                   const NoneableSpinOptions& spin) const;

    TextCtrl* Text(StringOption option) const;
    NoneableTextCtrl* NoneableText(NoneableStringOption option) const;

    TimeDeltaButton* Duration(IntegerOption option, int64_t min_seconds) const;  // in days, hours and minutes

    BetterChoice<int64_t>* Choice(IntegerOption option, const Choices<int64_t>& choices) const;
    template <class T>
    BetterChoice<T>* Choice(T LegacyOptions::* option, const std::type_identity_t<Choices<T>>& choices) const {
        return Bind(new BetterChoice<T>(window_, choices, legacy().*option), option);
    }

    // ---- for all other options

    // On OK, the control's GetValue goes into the legacy option, or to `set(options, value)`.
    template <class Control, class T>
    Control* Bind(Control* control, T LegacyOptions::* option) const {
        OnCommit([control, option](LegacyOptions& legacy) { legacy.*option = control->GetValue(); });
        return control;
    }
    template <class Control, class Set>
        requires(!std::is_member_object_pointer_v<Set>)
    Control* Bind(Control* control, Set set) const {
        OnCommit([control, set](ClientOptions& options) { std::invoke(set, options, control->GetValue()); });
        return control;
    }

    void OnCommit(std::function<void(LegacyOptions&)> commit) const;
    void OnCommit(std::function<void(ClientOptions&)> commit) const;

    // Reads the names of the stored objects of a type on a worker, so that the dialog opens while the database is busy.
    void ReadStoredNames(int serialisable_type, std::function<void(std::set<std::string>)> then) const;

private:
    OptionGroup(OptionsPage& page, wxWindow* window, wxBoxSizer* column)
        : page_(page), window_(window), column_(column) {}

    OptionGroup AddBox(std::string_view title, bool grows) const;

    OptionsPage& page_;
    wxWindow* window_;
    wxBoxSizer* column_;
};

// The entries of a TextLookup as choices: all of them, or these values in this order.
template <class T, class Key, size_t N>
Choices<T> ToChoices(const TextLookup<Key, N>& lookup, const std::vector<Key>& values = {}) {
    Choices<T> choices;
    for (Key value : values) choices.emplace_back(lookup[value], value);
    if (values.empty()) {
        for (const auto& [value, text] : lookup) choices.emplace_back(text, value);
    }
    return choices;
}

}  // namespace tarvel::client
