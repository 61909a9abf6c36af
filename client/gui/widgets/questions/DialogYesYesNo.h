#pragma once

#include <optional>
#include <string>
#include <vector>

#include "client/gui/widgets/windows/Dialogs.h"

namespace tarvel::client {

// A question with several ways to say yes; GetYesYesNo runs it.
class DialogYesYesNo : public Dialog {
public:
    DialogYesYesNo(wxWindow* parent, std::string_view message, std::string_view title,
                   const std::vector<std::string>& yes_labels, std::string_view no_label);

    std::optional<size_t> GetValue() const { return value_; }  // the index of the yes button that was pressed

private:
    std::optional<size_t> value_;
};

}  // namespace tarvel::client
