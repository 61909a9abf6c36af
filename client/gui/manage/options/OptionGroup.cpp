#include "client/gui/manage/options/OptionGroup.h"

#include "client/core/db_actions/StoredObjectActions.h"
#include "foundation/runtime/database/TarvelDB.h"

namespace tarvel::client {

namespace {

// A limit that was switched off offers its standard value again, where the smallest number may be of little use.
NoneableSpinCtrl* MakeNoneableSpin(wxWindow* window, const NoneableSpinOptions& spin, std::optional<int64_t> standard,
                                   std::optional<int64_t> value) {
    auto* control = new NoneableSpinCtrl(window, spin, standard);
    control->SetValue(value);
    return control;
}

}  // namespace

OptionGroup::OptionGroup(OptionsPage& page, wxWindow* window) : OptionGroup(page, window, Column()) {
    window->SetSizer(column_);
}

// ---- layout

void OptionGroup::Note(std::string_view text, int wrap_width) const {
    Add(WrappedText(window_, text, wrap_width));
}

// The grid keeps its natural width, so that each control stays near its label on a wide page.
void OptionGroup::Rows(const std::vector<GridRow>& rows) const {
    Add({WrapInGrid(window_, rows), FLAGS_NONE});
}

OptionGroup OptionGroup::Box(std::string_view title) const {
    return AddBox(title, false);
}

OptionGroup OptionGroup::GrowingBox(std::string_view title) const {
    return AddBox(title, true);
}

OptionGroup OptionGroup::AddBox(std::string_view title, bool grows) const {
    auto* box = new StaticBox(window_, title);
    wxBoxSizer* column = Column();
    box->Add(Grow(column));
    Add(grows ? Grow(box) : LayoutItem(box));
    return {page_, box, column};
}

void OptionGroup::AddTab(BetterNotebook* notebook, std::string_view name,
                         const std::function<void(OptionGroup)>& fill) const {
    auto* panel = new wxPanel(notebook);
    fill({page_, panel});
    notebook->AppendPage(panel, name);
}

// ---- bound controls

CheckBox* OptionGroup::Tick(BooleanOption option, std::string_view label) const {
    return Bind(new CheckBox(window_, label, options().GetBoolean(option)),
                [option](ClientOptions& options, bool value) { options.SetBoolean(option, value); });
}

CheckBox* OptionGroup::Tick(bool LegacyOptions::* option) const {
    return Bind(new CheckBox(window_, "", legacy().*option), option);
}

SpinCtrl* OptionGroup::Spin(IntegerOption option, int64_t min, int64_t max) const {
    return Bind(new SpinCtrl(window_, min, max, options().GetInteger(option)),
                [option](ClientOptions& options, int64_t value) { options.SetInteger(option, value); });
}

SpinCtrl* OptionGroup::Spin(int64_t LegacyOptions::* option, int64_t min, int64_t max, int64_t multiplier) const {
    auto* spin = new SpinCtrl(window_, min, max, legacy().*option / multiplier);
    OnCommit([=](LegacyOptions& legacy) { legacy.*option = spin->GetValue() * multiplier; });
    return spin;
}

NoneableSpinCtrl* OptionGroup::NoneableSpin(NoneableIntegerOption option, const NoneableSpinOptions& spin) const {
    return Bind(MakeNoneableSpin(window_, spin, ClientOptions().GetNoneableInteger(option),
                                 options().GetNoneableInteger(option)),
                [option](ClientOptions& options, auto value) { options.SetNoneableInteger(option, value); });
}

NoneableSpinCtrl* OptionGroup::NoneableSpin(std::optional<int64_t> LegacyOptions::* option,
                                            const NoneableSpinOptions& spin) const {
    return Bind(MakeNoneableSpin(window_, spin, LegacyOptions().*option, legacy().*option), option);
}

TextCtrl* OptionGroup::Text(StringOption option) const {
    auto* text = new TextCtrl(window_, options().GetString(option));
    SetMinSizeInCharacters(text, 24);
    OnCommit([=](ClientOptions& options) { options.SetString(option, text->GetText()); });
    return text;
}

NoneableTextCtrl* OptionGroup::NoneableText(NoneableStringOption option) const {
    auto* text = new NoneableTextCtrl(window_, "", "none", options().GetNoneableString(option));
    SetMinSizeInCharacters(text, 50);
    return Bind(text, [option](ClientOptions& options, auto value) { options.SetNoneableString(option, value); });
}

TimeDeltaButton* OptionGroup::Duration(IntegerOption option, int64_t min_seconds) const {
    auto* button = new TimeDeltaButton(window_, {.min = min_seconds, .days = true, .hours = true, .minutes = true},
                                       options().GetInteger(option));
    OnCommit([=](ClientOptions& options) { options.SetInteger(option, button->GetSeconds()); });
    return button;
}

BetterChoice<int64_t>* OptionGroup::Choice(IntegerOption option, const Choices<int64_t>& choices) const {
    return Bind(new BetterChoice<int64_t>(window_, choices, options().GetInteger(option)),
                [option](ClientOptions& options, int64_t value) { options.SetInteger(option, value); });
}

void OptionGroup::OnCommit(std::function<void(LegacyOptions&)> commit) const {
    page_.OnCommit([commit = std::move(commit)](LegacyOptions& legacy, ClientOptions&) { commit(legacy); });
}

void OptionGroup::OnCommit(std::function<void(ClientOptions&)> commit) const {
    page_.OnCommit([commit = std::move(commit)](LegacyOptions&, ClientOptions& options) { commit(options); });
}

void OptionGroup::ReadStoredNames(int serialisable_type, std::function<void(std::set<std::string>)> then) const {
    page_.tasks().Run(
        "read names for the options",
        [&db = context().db(), serialisable_type] { return db.Read(action::serialisable_names, serialisable_type); },
        [&page = page_, then = std::move(then)](std::set<std::string> names) {
            then(std::move(names));
            PostSizeChangedEvent(&page);
        });
}

}  // namespace tarvel::client
