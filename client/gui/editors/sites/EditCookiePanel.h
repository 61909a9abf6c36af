#pragma once

#include "client/downloader/domains/CookieJar.h"
#include "client/gui/widgets/windows/Panels.h"

namespace tarvel::client {

class BetterStaticText;
class TextCtrl;

// Edits one cookie. It keeps the secure flag, and the expiry until the user chooses a duration.
class EditCookiePanel : public EditPanel<Cookie> {
public:
    static constexpr int64_t DEFAULT_LIFETIME = 30 * 86400;

    EditCookiePanel(wxWindow* parent, Cookie cookie);

    Cookie GetValue() override;

private:
    void ShowExpiry();

    Cookie cookie_;
    TextCtrl* name_;
    TextCtrl* value_;
    TextCtrl* domain_;
    TextCtrl* path_;
    BetterStaticText* expiry_;
    BetterStaticText* timestamp_;
};

}  // namespace tarvel::client
