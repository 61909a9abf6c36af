#pragma once

#include <wx/panel.h>

#include "client/gui/editors/importing/GalleryLogAccess.h"
#include "client/gui/widgets/windows/GUIContext.h"

namespace tarvel::client {

class BetterStaticText;
class GallerySeedLog;

// The summary of a gallery log, with the button that opens its list. It follows the log on the main window's UI timer.
// GUI thread only.
class GallerySeedLogStatusControl : public wxPanel {
public:
    GallerySeedLogStatusControl(wxWindow* parent, GUIContext& context, GalleryLogAccess access);

    void SetGallerySeedLog(std::shared_ptr<GallerySeedLog> log);  // may be null
    void TIMERUIUpdate();

private:
    void ShowStatus();

    GUIContext& context_;
    std::shared_ptr<GallerySeedLog> log_;
    BetterStaticText* summary_;
    wxWindow* button_;
};

}  // namespace tarvel::client
