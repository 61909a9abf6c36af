#include "client/gui/editors/strings/EditStringMatchPanel.h"

#include <fmt/format.h>

#include "client/gui/widgets/controls/Choices.h"
#include "client/gui/widgets/controls/Kit.h"

namespace tarvel::client {

EditStringMatchPanel::EditStringMatchPanel(wxWindow* parent, const StringMatch& match) : EditPanel(parent) {
    type_ = new BetterChoice<StringMatchType>(this, {{"any characters", STRING_MATCH_ANY},
                                                     {"fixed characters", STRING_MATCH_FIXED},
                                                     {"character set", STRING_MATCH_FLEXIBLE},
                                                     {"regex", STRING_MATCH_REGEX}});
    text_ = new TextCtrl(this);
    character_class_ = new BetterChoice<CharacterClass>(this, {{"alphabetic characters (a-zA-Z)", ALPHA},
                                                               {"alphanumeric characters (a-zA-Z0-9)", ALPHANUMERIC},
                                                               {"numeric characters (0-9)", NUMERIC}});
    const NoneableSpinOptions length{.min = 1, .max = 65535, .unit = "characters"};
    min_chars_ = new NoneableSpinCtrl(this, length);
    max_chars_ = new NoneableSpinCtrl(this, length);
    example_ = new TextCtrl(this);
    result_ = new BetterStaticText(this, "", wxST_ELLIPSIZE_END);

    const auto update = [this] { UpdateControls(); };
    type_->OnChange(update);
    text_->OnChange(update);
    character_class_->OnChange(update);
    min_chars_->OnChange(update);
    max_chars_->OnChange(update);
    example_->OnChange(update);

    SetSizer(Column({
        WrapInGrid(this,
                   {
                       {"match type: ", type_},
                       {"match text: ", text_},
                       {"match value (character set): ", character_class_},
                       {"minumum allowed number of characters: ", min_chars_},
                       {"maximum allowed number of characters: ", max_chars_},
                       {"example string: ", example_},
                   }),
        result_,
    }));
    SetValue(match);

    if (parent->IsTopLevel()) LeadDialog();
}

void EditStringMatchPanel::LeadDialog() {
    SetFocusLater(text_->IsThisEnabled() ? static_cast<wxWindow*>(text_) : type_);
    for (TextCtrl* box : {text_, example_}) box->OnEnter([this] { OKParent(); });
}

void EditStringMatchPanel::SetValue(const StringMatch& match) {
    const StringMatch::Fields& fields = match.ToTuple();
    const auto* text = std::get_if<std::string>(&fields.match_value);
    type_->SetValue(fields.match_type);
    text_->SetText(text ? *text : "");
    character_class_->SetValue(text ? ALPHA : std::get<CharacterClass>(fields.match_value));
    min_chars_->SetValue(fields.min_chars);
    max_chars_->SetValue(fields.max_chars);
    example_->SetText(fields.example_string);
    UpdateControls();
}

StringMatch EditStringMatchPanel::ReadControls() const {
    StringMatch::Fields fields{.match_type = type_->GetValue(),
                               .min_chars = min_chars_->GetValue(),
                               .max_chars = max_chars_->GetValue(),
                               .example_string = example_->GetText()};
    if (fields.match_type == STRING_MATCH_FLEXIBLE) {
        fields.match_value = character_class_->GetValue();
    } else if (fields.match_type != STRING_MATCH_ANY) {
        fields.match_value = text_->GetText();
    }
    return StringMatch(std::move(fields));
}

void EditStringMatchPanel::UpdateControls() {
    const StringMatchType type = type_->GetValue();
    const bool is_fixed = type == STRING_MATCH_FIXED;
    text_->Enable(is_fixed || type == STRING_MATCH_REGEX);
    character_class_->Enable(type == STRING_MATCH_FLEXIBLE);
    min_chars_->Enable(!is_fixed);
    max_chars_->Enable(!is_fixed);
    example_->Enable(!is_fixed);

    if (is_fixed) {
        min_chars_->SetValue(std::nullopt);
        max_chars_->SetValue(std::nullopt);
        example_->SetText(text_->GetText());
        result_->SetText("");
        return;
    }
    try {
        ReadControls().Test(example_->GetText());
        SetTextColour(result_, COLOUR_GREEN);
        result_->SetText("Example matches ok!");
    } catch (const ParseException& error) {
        SetTextColour(result_, COLOUR_RED);
        result_->SetText(fmt::format("Example does not match - {}", error.what()));
    }
}

StringMatch EditStringMatchPanel::GetValue() {
    StringMatch match = ReadControls();
    if (!match.Matches(example_->GetText()))
        throw VetoException("Please enter an example text that matches the given rules!");
    return match;
}

}  // namespace tarvel::client
