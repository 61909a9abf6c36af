#include "client/gui/editors/parsers/EditHTMLTagRulePanel.h"

#include "client/gui/editors/parsers/EditorHelpers.h"
#include "client/gui/editors/strings/StringButtons.h"
#include "client/gui/editors/strings/StringToStringDictControl.h"
#include "client/gui/widgets/controls/Kit.h"

namespace tarvel::client {

EditHTMLTagRulePanel::EditHTMLTagRulePanel(wxWindow* parent, const ParseRuleHTML& rule)
    : EditPanel(parent), original_(rule) {
    const ParseRuleHTML::Fields& fields = rule.ToTuple();
    const int64_t index = fields.tag_index.value_or(0);

    description_ = WrappedText(this, "", 480);
    type_ = new BetterChoice<HTMLRuleType>(
        this, {{"search descendents", HTML_RULE_TYPE_DESCENDING}, {"walk back up ancestors", HTML_RULE_TYPE_ASCENDING}},
        fields.rule_type);
    tag_name_ = new TextCtrl(this, fields.tag_name.value_or(""));
    attributes_ = new StringToStringDictControl(this, fields.tag_attributes, {.min_height = 4});
    index_ = new NoneableSpinCtrl(
        this, {.none_phrase = "get all", .min = std::min<int64_t>(0, index), .max = std::max<int64_t>(255, index)},
        fields.tag_index);
    depth_ = NewSpinCtrlFor(this, 1, 255, fields.tag_depth);
    test_string_ = new CheckBox(this, fields.should_test_tag_string);
    string_match_ = new StringMatchButton(this, fields.tag_string_string_match);

    const auto update = [this] { UpdateControls(); };
    type_->OnChange(update);
    tag_name_->OnChange(update);
    attributes_->Bind(EVT_LIST_CTRL, [update](wxCommandEvent& event) {
        event.Skip();
        update();
    });
    index_->OnChange(update);
    depth_->OnChange(update);
    test_string_->OnChange(update);
    string_match_->OnChange(update);

    SetSizer(Column({
        description_,
        Gap(),
        WrapInGrid(this, {{"rule type: ", type_}, {"tag name: ", tag_name_}}),
        new BetterStaticText(this, "tag attributes:"),
        Grow(attributes_),
        WrapInGrid(this,
                   {
                       {"index to fetch: ", index_},
                       {"depth to climb: ", depth_},
                       {"should test tag string: ", test_string_},
                       {"tag string match: ", string_match_},
                   }),
    }));
    UpdateControls();
    SetFocusLater(tag_name_);
}

void EditHTMLTagRulePanel::UpdateControls() {
    const bool descending = type_->GetValue() == HTML_RULE_TYPE_DESCENDING;
    attributes_->Enable(descending);
    index_->Enable(descending);
    depth_->Enable(!descending);
    string_match_->Enable(test_string_->GetValue());
    description_->SetText(GetValue().ToString());
}

ParseRuleHTML EditHTMLTagRulePanel::GetValue() {
    ParseRuleHTML::Fields fields{.rule_type = type_->GetValue(),
                                 .tag_name = tag_name_->GetText(),
                                 .should_test_tag_string = test_string_->GetValue(),
                                 .tag_string_string_match = string_match_->GetValue()};
    if (fields.tag_name->empty()) fields.tag_name.reset();
    if (fields.rule_type == HTML_RULE_TYPE_DESCENDING) {
        fields.tag_attributes = attributes_->GetValue();
        fields.tag_index = index_->GetValue();
    } else {
        fields.tag_depth = depth_->GetValue();
    }
    // The original remembers how its unused fields were stored.
    return fields == original_.ToTuple() ? original_ : ParseRuleHTML(std::move(fields));
}

}  // namespace tarvel::client
