#pragma once

#include <optional>

#include <wx/panel.h>

#include "client/gui/widgets/windows/GUIContext.h"
#include "foundation/base/Bytes.h"
#include "foundation/base/Clock.h"

namespace tarvel::client {

class BetterStaticText;
class FileSeedCache;
class Gauge;

// The summary and progress of an import queue, with the button that opens its list. It follows the queue on the main
// window's UI timer. With a page key it also keeps the progress in that page's tab current. GUI thread only.
class FileSeedCacheStatusControl : public wxPanel {
public:
    FileSeedCacheStatusControl(wxWindow* parent, GUIContext& context, std::optional<Bytes> page_key = std::nullopt);

    void SetFileSeedCache(std::shared_ptr<FileSeedCache> cache);  // may be null
    void TIMERUIUpdate();

private:
    void ShowStatus();

    GUIContext& context_;
    const std::optional<Bytes> page_key_;
    std::shared_ptr<FileSeedCache> cache_;
    std::pair<int64_t, int64_t> announced_value_range_;
    double next_announcement_time_ = LONG_AGO;

    BetterStaticText* summary_;
    BetterStaticText* progress_;
    wxWindow* button_;
    Gauge* gauge_;
};

}  // namespace tarvel::client
