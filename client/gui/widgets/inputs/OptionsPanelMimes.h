#pragma once

#include <span>
#include <utility>
#include <vector>

#include <wx/panel.h>

#include "foundation/base/model/Mimes.h"

namespace tarvel::client {

class CheckBox;

// A tick box for each file type, in four groups that each have a box for all their types. GUI thread only.
class OptionsPanelMimes : public wxPanel {
public:
    // Two groups side by side suit most windows: one column of all types is taller than a small screen.
    OptionsPanelMimes(wxWindow* parent, std::span<const Mime> selectable_mimes, int groups_in_row = 2);

    std::vector<Mime> GetValue() const;
    void SetValue(std::span<const Mime> mimes);

private:
    struct Group {
        CheckBox* all;
        std::vector<std::pair<Mime, CheckBox*>> members;
    };

    void UpdateGroupBoxes();

    std::vector<Group> groups_;
};

}  // namespace tarvel::client
