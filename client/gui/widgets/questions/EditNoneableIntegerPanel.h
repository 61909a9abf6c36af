#pragma once

#include <cstdint>
#include <optional>

#include "client/gui/widgets/controls/NoneableControls.h"
#include "client/gui/widgets/windows/Panels.h"

namespace tarvel::client {

// One number, or none. EditInDialog gives two optionals: the outer one is empty on cancel.
class EditNoneableIntegerPanel : public EditSingleCtrlPanel<std::optional<int64_t>> {
public:
    EditNoneableIntegerPanel(wxWindow* parent, std::optional<int64_t> value, const NoneableSpinOptions& options)
        : EditSingleCtrlPanel(parent) {
        SetControl(new NoneableSpinCtrl(this, options, value));
    }

protected:
    std::string DescribeValue() override { return {}; }  // one number is no work
};

}  // namespace tarvel::client
