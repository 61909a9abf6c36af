#include "client/gui/editors/strings/EditTransformationPanel.h"

#include <algorithm>
#include <cstdlib>

#include "client/gui/widgets/controls/Choices.h"
#include "client/gui/widgets/controls/Kit.h"

namespace tarvel::client {

namespace {

constexpr int64_t MAX_NUMBER = 65535;
constexpr const char* DATE_FORMAT_REFERENCE = "https://man7.org/linux/man-pages/man3/strptime.3.html";

enum class DataKind { NONE, NUMBER, TEXT, ENCODING, REGEX, DATE };

// In the order of the choice.
constexpr std::pair<StringTransformationType, DataKind> TYPES[] = {
    {STRING_TRANSFORMATION_REMOVE_TEXT_FROM_BEGINNING, DataKind::NUMBER},
    {STRING_TRANSFORMATION_REMOVE_TEXT_FROM_END, DataKind::NUMBER},
    {STRING_TRANSFORMATION_CLIP_TEXT_FROM_BEGINNING, DataKind::NUMBER},
    {STRING_TRANSFORMATION_CLIP_TEXT_FROM_END, DataKind::NUMBER},
    {STRING_TRANSFORMATION_PREPEND_TEXT, DataKind::TEXT},
    {STRING_TRANSFORMATION_APPEND_TEXT, DataKind::TEXT},
    {STRING_TRANSFORMATION_ENCODE, DataKind::ENCODING},
    {STRING_TRANSFORMATION_DECODE, DataKind::ENCODING},
    {STRING_TRANSFORMATION_REVERSE, DataKind::NONE},
    {STRING_TRANSFORMATION_REGEX_SUB, DataKind::REGEX},
    {STRING_TRANSFORMATION_DATE_DECODE, DataKind::DATE},
    {STRING_TRANSFORMATION_INTEGER_ADDITION, DataKind::NUMBER},
};

DataKind GetDataKind(StringTransformationType type) {
    for (const auto& [known_type, kind] : TYPES) {
        if (known_type == type) return kind;
    }
    return DataKind::NONE;
}

}  // namespace

EditTransformationPanel::EditTransformationPanel(wxWindow* parent, const StringTransformation& transformation)
    : EditPanel(parent) {
    type_ = new BetterChoice<StringTransformationType>(this);
    for (const auto& [type, kind] : TYPES) type_->Append(transformation_type_str_lookup[type], type);
    type_->OnChange([this] { UpdateControls(); });

    text_ = new TextCtrl(this);
    SetMinSizeInCharacters(text_, 36);
    // A stored number beyond the usual range must survive the editor.
    const auto* stored = std::get_if<int64_t>(&transformation.data);
    const int64_t number = stored ? std::clamp<int64_t>(*stored, -INT32_MAX, INT32_MAX) : 0;
    const int64_t limit = std::max(MAX_NUMBER, std::abs(number));
    number_ = new SpinCtrl(this, -limit, limit, number);
    encoding_ = new BetterChoice<std::string>(this, {{"hex", "hex"}, {"base64", "base64"}});
    pattern_ = new TextCtrl(this);
    replacement_ = new TextCtrl(this);
    auto* date_link = new BetterHyperLink(this, "link to date info", DATE_FORMAT_REFERENCE);
    timezone_ = new BetterChoice<Timezone>(
        this, {{"GMT", TIMEZONE_GMT}, {"Local", TIMEZONE_LOCAL}, {"Offset", TIMEZONE_OFFSET}});
    timezone_->OnChange([this] { UpdateControls(); });
    offset_ = new SpinCtrl(this, -86400, 86400);

    SetSizer(Column({
        type_,
        WrapInGrid(this,
                   {
                       {"string data: ", text_},
                       {"number data: ", number_},
                       {"encoding data: ", encoding_},
                       {"regex pattern: ", pattern_},
                       {"regex replacement: ", replacement_},
                       {"date info: ", date_link},
                       {"date timezone: ", timezone_},
                       {"timezone offset: ", offset_},
                   }),
    }));
    Load(transformation);
    UpdateControls();
}

void EditTransformationPanel::Load(const StringTransformation& transformation) {
    type_->SetValue(transformation.type);
    if (const auto* text = std::get_if<std::string>(&transformation.data)) {
        if (GetDataKind(transformation.type) == DataKind::ENCODING) {
            encoding_->SetValue(*text);
        } else {
            text_->SetText(*text);
        }
    } else if (const auto* substitution = std::get_if<RegexSubstitution>(&transformation.data)) {
        pattern_->SetText(substitution->pattern);
        replacement_->SetText(substitution->replacement);
    } else if (const auto* date = std::get_if<DateDecoding>(&transformation.data)) {
        text_->SetText(date->phrase);
        timezone_->SetValue(date->timezone);
        offset_->SetValue(static_cast<int>(date->offset));
    }
}

void EditTransformationPanel::UpdateControls() {
    const DataKind kind = GetDataKind(type_->GetValue());
    text_->Enable(kind == DataKind::TEXT || kind == DataKind::DATE);
    number_->Enable(kind == DataKind::NUMBER);
    encoding_->Enable(kind == DataKind::ENCODING);
    pattern_->Enable(kind == DataKind::REGEX);
    replacement_->Enable(kind == DataKind::REGEX);
    timezone_->Enable(kind == DataKind::DATE);
    offset_->Enable(kind == DataKind::DATE && timezone_->GetValue() == TIMEZONE_OFFSET);

    const int limit = number_->GetMax();
    number_->SetRange(type_->GetValue() == STRING_TRANSFORMATION_INTEGER_ADDITION ? -limit : 0, limit);
}

StringTransformation EditTransformationPanel::GetValue() {
    const StringTransformationType type = type_->GetValue();
    switch (GetDataKind(type)) {
        case DataKind::NUMBER:
            return {type, int64_t{number_->GetValue()}};
        case DataKind::TEXT:
            return {type, text_->GetText()};
        case DataKind::ENCODING:
            return {type, encoding_->GetValue()};
        case DataKind::REGEX:
            return {type, RegexSubstitution{pattern_->GetText(), replacement_->GetText()}};
        case DataKind::DATE:
            return {type, DateDecoding{text_->GetText(), timezone_->GetValue(), offset_->GetValue()}};
        case DataKind::NONE:
            break;
    }
    return {type};
}

}  // namespace tarvel::client
