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
    OptionsPanelMimes(wxWindow* parent, std::span<const Mime> selectable_mimes);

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
