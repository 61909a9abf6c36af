#pragma once

#include <string>

#include "client/core/tags/TagFilter.h"
#include "client/gui/widgets/controls/Buttons.h"
#include "client/gui/widgets/windows/GUIContext.h"

namespace tarvel::client {

// Holds a tag filter, shows its summary, and edits it in a dialog that starts with `message`. GUI thread only.
class TagFilterButton : public BetterButton {
public:
    TagFilterButton(wxWindow* parent, GUIContext& context, std::string message, const TagFilter& filter,
                    bool is_blacklist = false);

    const TagFilter& GetValue() const { return filter_; }
    void SetValue(const TagFilter& filter);

private:
    void Edit();

    GUIContext& context_;
    const std::string message_;
    const bool is_blacklist_;
    TagFilter filter_;
};

}  // namespace tarvel::client
