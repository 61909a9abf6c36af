#pragma once

#include "client/downloader/domains/GalleryURLGenerator.h"
#include "client/gui/widgets/controls/Buttons.h"
#include "client/gui/widgets/windows/GUIContext.h"

namespace tarvel::client {

// A button that names a gallery URL generator and lets the user choose another. The callback is called after a choice
// and also by SetValue. GUI thread only.
class GUGKeyAndNameSelector : public BetterButton {
public:
    using UpdateCallback = std::function<void(const GUGKeyAndName&)>;

    GUGKeyAndNameSelector(wxWindow* parent, GUIContext& context, GUGKeyAndName key_and_name,
                          UpdateCallback on_update = {});

    const GUGKeyAndName& GetValue() const { return value_; }
    void SetValue(GUGKeyAndName key_and_name);

private:
    void Edit();
    void UpdateLabel();

    GUIContext& context_;
    GUGKeyAndName value_;
    const UpdateCallback on_update_;
};

}  // namespace tarvel::client
