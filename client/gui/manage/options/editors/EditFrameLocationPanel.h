#pragma once

#include "client/core/options/OptionNames.h"
#include "client/gui/widgets/windows/Panels.h"

namespace tarvel::client {

class CheckBox;
class NoneableSpinCtrl;
template <class T>
class BetterChoice;

// Edits where, and how large, the window of one frame key opens.
class EditFrameLocationPanel : public EditPanel<FrameLocation> {
public:
    EditFrameLocationPanel(wxWindow* parent, std::string_view name, const FrameLocation& location);

    FrameLocation GetValue() override;

private:
    CheckBox* remember_size_;
    CheckBox* remember_position_;
    NoneableSpinCtrl* last_size_;
    NoneableSpinCtrl* last_position_;
    BetterChoice<double>* gravity_x_;
    BetterChoice<double>* gravity_y_;
    BetterChoice<FramePosition>* default_position_;
    CheckBox* maximised_;
    CheckBox* fullscreen_;
};

}  // namespace tarvel::client
