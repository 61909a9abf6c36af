#include "client/gui/widgets/predicates/NumberPanels.h"

#include "client/gui/widgets/controls/Choices.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/inputs/BytesControls.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

using enum Comparison;

PanelPredicateSystemNumber::PanelPredicateSystemNumber(wxWindow* parent, PredicateType predicate_type,
                                                       GUIContext& context, std::string_view label, int64_t max,
                                                       Default default_value)
    : PanelPredicateSystem(parent, predicate_type), default_(default_value) {
    const auto [sign, number] = GetDefaults(context).*default_;
    sign_ = MakeOperatorBox(FindComparison(sign));
    number_ = new SpinCtrl(this, 0, max, number);
    SetRow(label, {sign_, number_}, number_);
}

PredicateValue PanelPredicateSystemNumber::GetInfo() const {
    return NumberTest{sign_->GetValue(), number_->GetValue()};
}

void PanelPredicateSystemNumber::WriteDefaults(Defaults& defaults) const {
    defaults.*default_ = {comparison_string_lookup[sign_->GetValue()], number_->GetValue()};
}

PanelPredicateSystemHeight::PanelPredicateSystemHeight(wxWindow* parent, GUIContext& context)
    : PanelPredicateSystemNumber(parent, PREDICATE_TYPE_SYSTEM_HEIGHT, context, "system:height", 200000,
                                 &Defaults::height) {}

PanelPredicateSystemWidth::PanelPredicateSystemWidth(wxWindow* parent, GUIContext& context)
    : PanelPredicateSystemNumber(parent, PREDICATE_TYPE_SYSTEM_WIDTH, context, "system:width", 200000,
                                 &Defaults::width) {}

PanelPredicateSystemNumTags::PanelPredicateSystemNumTags(wxWindow* parent, GUIContext& context)
    : PanelPredicateSystemNumber(parent, PREDICATE_TYPE_SYSTEM_NUM_TAGS, context, "system:num_tags", 2000,
                                 &Defaults::num_tags) {}

PanelPredicateSystemNumWords::PanelPredicateSystemNumWords(wxWindow* parent, GUIContext& context)
    : PanelPredicateSystemNumber(parent, PREDICATE_TYPE_SYSTEM_NUM_WORDS, context, "system:num_words", 1000000,
                                 &Defaults::num_words) {}

PanelPredicateSystemRatio::PanelPredicateSystemRatio(wxWindow* parent, GUIContext& context)
    : PanelPredicateSystem(parent, PREDICATE_TYPE_SYSTEM_RATIO) {
    const auto [sign, width, height] = GetDefaults(context).ratio;
    sign_ = MakeOperatorBox(FindComparison(sign), {EQUAL, WIDER, TALLER, ABOUT});
    width_ = new SpinCtrl(this, 0, 50000, width);
    height_ = new SpinCtrl(this, 0, 50000, height);
    SetRow("system:ratio", {sign_, width_, MakeLabel(":"), height_}, sign_);
}

PredicateValue PanelPredicateSystemRatio::GetInfo() const {
    return RatioTest{sign_->GetValue(), width_->GetValue(), height_->GetValue()};
}

void PanelPredicateSystemRatio::WriteDefaults(Defaults& defaults) const {
    defaults.ratio = {comparison_string_lookup[sign_->GetValue()], width_->GetValue(), height_->GetValue()};
}

PanelPredicateSystemNumPixels::PanelPredicateSystemNumPixels(wxWindow* parent, GUIContext& context)
    : PanelPredicateSystem(parent, PREDICATE_TYPE_SYSTEM_NUM_PIXELS) {
    const auto [sign, number, unit] = GetDefaults(context).num_pixels;
    sign_ = MakeOperatorBox(FindComparison(sign));
    number_ = new SpinCtrl(this, 0, 1048576, number);
    unit_ = new BetterChoice<int64_t>(this, {{"pixels", 1}, {"kilopixels", 1000}, {"megapixels", 1000000}});
    if (!unit_->SetValue(unit)) unit_->SetValue(1000000);
    SetRow("system:num_pixels", {sign_, number_, unit_}, number_);
}

PredicateValue PanelPredicateSystemNumPixels::GetInfo() const {
    return UnitTest{sign_->GetValue(), number_->GetValue(), unit_->GetValue()};
}

void PanelPredicateSystemNumPixels::WriteDefaults(Defaults& defaults) const {
    defaults.num_pixels = {comparison_string_lookup[sign_->GetValue()], number_->GetValue(), unit_->GetValue()};
}

PanelPredicateSystemSize::PanelPredicateSystemSize(wxWindow* parent, GUIContext& context)
    : PanelPredicateSystem(parent, PREDICATE_TYPE_SYSTEM_SIZE) {
    const auto [sign, number, unit] = GetDefaults(context).size;
    sign_ = MakeOperatorBox(FindComparison(sign));
    bytes_ = new BytesControl(this);
    bytes_->SetSeparatedValue(number, unit);
    SetRow("system:filesize", {sign_, bytes_}, bytes_);
}

PredicateValue PanelPredicateSystemSize::GetInfo() const {
    const auto [number, unit] = bytes_->GetSeparatedValue();
    return UnitTest{sign_->GetValue(), number, unit};
}

void PanelPredicateSystemSize::WriteDefaults(Defaults& defaults) const {
    const auto [number, unit] = bytes_->GetSeparatedValue();
    defaults.size = {comparison_string_lookup[sign_->GetValue()], number, unit};
}

PanelPredicateSystemDuration::PanelPredicateSystemDuration(wxWindow* parent, GUIContext& context)
    : PanelPredicateSystem(parent, PREDICATE_TYPE_SYSTEM_DURATION) {
    const auto [sign, duration] = GetDefaults(context).duration;
    sign_ = MakeOperatorBox(FindComparison(sign));
    seconds_ = new SpinCtrl(this, 0, 3599, duration / 1000);
    milliseconds_ = new SpinCtrl(this, 0, 999, duration % 1000);
    SetRow("system:duration", {sign_, seconds_, MakeLabel("s"), Gap(), milliseconds_, MakeLabel("ms")}, seconds_);
}

PredicateValue PanelPredicateSystemDuration::GetInfo() const {
    return NumberTest{sign_->GetValue(), int64_t{seconds_->GetValue()} * 1000 + milliseconds_->GetValue()};
}

void PanelPredicateSystemDuration::WriteDefaults(Defaults& defaults) const {
    const auto [sign, duration] = std::get<NumberTest>(GetInfo());
    defaults.duration = {comparison_string_lookup[sign], duration};
}

PanelPredicateSystemLimit::PanelPredicateSystemLimit(wxWindow* parent, GUIContext& context)
    : PanelPredicateSystem(parent, PREDICATE_TYPE_SYSTEM_LIMIT) {
    limit_ = new SpinCtrl(this, 0, 1000000, GetDefaults(context).limit);
    SetRow("system:limit=", {limit_}, limit_);
}

PredicateValue PanelPredicateSystemLimit::GetInfo() const {
    return int64_t{limit_->GetValue()};
}

void PanelPredicateSystemLimit::WriteDefaults(Defaults& defaults) const {
    defaults.limit = limit_->GetValue();
}

PanelPredicateSystemTagAsNumber::PanelPredicateSystemTagAsNumber(wxWindow* parent, GUIContext&)
    : PanelPredicateSystem(parent, PREDICATE_TYPE_SYSTEM_TAG_AS_NUMBER) {
    namespace_ = new TextCtrl(this, "page");
    sign_ = MakeOperatorBox(MORE, {LESS, ABOUT, MORE});
    number_ = new SpinCtrl(this, -99999999, 99999999, 0);
    SetRow("system:tag as number", {namespace_, sign_, number_}, number_);
}

PredicateValue PanelPredicateSystemTagAsNumber::GetInfo() const {
    return TagAsNumberTest{ToLower(Trim(namespace_->GetText())), sign_->GetValue(), number_->GetValue()};
}

PanelPredicateSystemDuplicateRelationships::PanelPredicateSystemDuplicateRelationships(wxWindow* parent, GUIContext&)
    : PanelPredicateSystem(parent, PREDICATE_TYPE_SYSTEM_FILE_RELATIONSHIPS_COUNT) {
    sign_ = MakeOperatorBox(MORE);
    count_ = new SpinCtrl(this, 0, 65535, 0);
    duplicate_type_ = new BetterRadioBox<DuplicateType>(this,
                                                        {{"duplicates", DUPLICATE_MEMBER},
                                                         {"alternates", DUPLICATE_ALTERNATE},
                                                         {"not related/false positive", DUPLICATE_FALSE_POSITIVE},
                                                         {"potential duplicates", DUPLICATE_POTENTIAL}},
                                                        wxVERTICAL);
    SetRow("system:num file relationships", {sign_, count_, duplicate_type_}, count_);
}

PredicateValue PanelPredicateSystemDuplicateRelationships::GetInfo() const {
    return RelationshipCountTest{sign_->GetValue(), count_->GetValue(), duplicate_type_->GetValue()};
}

}  // namespace tarvel::client
