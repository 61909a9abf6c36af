#pragma once

#include "client/gui/widgets/base/GUIContext.h"
#include "client/gui/widgets/base/Panels.h"

namespace tarvel::client {

// A snapshot of the client's threads and what each is doing.
class ReviewThreads : public ReviewPanel {
public:
    ReviewThreads(wxWindow* parent, GUIContext& context);
};

}  // namespace tarvel::client
