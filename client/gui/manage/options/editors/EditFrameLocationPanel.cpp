#include "client/gui/manage/options/editors/EditFrameLocationPanel.h"

#include "client/gui/widgets/controls/Choices.h"
#include "client/gui/widgets/controls/Kit.h"

namespace tarvel::client {
namespace {

NoneableSpinCtrl* MakePointControl(wxWindow* parent, int64_t min, const std::optional<FrameLocation::Point>& point) {
    auto* control = new NoneableSpinCtrl(parent, {.none_phrase = "none set", .min = min, .num_dimensions = 2});
    control->SetPair(point);
    return control;
}

BetterChoice<double>* MakeGravityChoice(wxWindow* parent, std::string_view axis, double gravity) {
    return new BetterChoice<double>(parent,
                                    {{fmt::format("by default, expand to {} of parent", axis), 1},
                                     {fmt::format("by default, expand {} as much as needed", axis), -1}},
                                    gravity);
}

}  // namespace

EditFrameLocationPanel::EditFrameLocationPanel(wxWindow* parent, std::string_view name, const FrameLocation& location)
    : EditPanel(parent) {
    remember_size_ = new CheckBox(this, "remember size", location.remember_size);
    remember_position_ = new CheckBox(this, "remember position", location.remember_position);
    last_size_ = MakePointControl(this, 100, location.last_size);
    last_position_ = MakePointControl(this, -1000000, location.last_position);
    gravity_x_ = MakeGravityChoice(this, "width", location.default_gravity.first);
    gravity_y_ = MakeGravityChoice(this, "height", location.default_gravity.second);
    default_position_ = new BetterChoice<FramePosition>(
        this,
        {{"by default, position off the top-left corner of parent", FramePosition::TOP_LEFT},
         {"by default, position centered on the parent", FramePosition::CENTER}},
        location.default_position);
    maximised_ = new CheckBox(this, "start maximised", location.maximised);
    fullscreen_ = new CheckBox(this, "start fullscreen", location.fullscreen);

    SetSizer(Column({
        new BetterStaticText(this, fmt::format("Setting frame location info for {}.", name)),
        remember_size_,
        remember_position_,
        WrapInGrid(this, {{"last size", last_size_}, {"last position", last_position_}}),
        gravity_x_,
        gravity_y_,
        default_position_,
        maximised_,
        fullscreen_,
    }));
}

FrameLocation EditFrameLocationPanel::GetValue() {
    return {remember_size_->GetValue(),
            remember_position_->GetValue(),
            last_size_->GetPair(),
            last_position_->GetPair(),
            {gravity_x_->GetValue(), gravity_y_->GetValue()},
            default_position_->GetValue(),
            maximised_->GetValue(),
            fullscreen_->GetValue()};
}

}  // namespace tarvel::client
