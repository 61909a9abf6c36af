#pragma once

#include "client/gui/widgets/base/GUIContext.h"
#include "client/gui/widgets/base/Panels.h"

namespace tarvel::client {

// A snapshot of the network engine's queues.
class ReviewNetworkJobs : public ReviewPanel {
public:
    ReviewNetworkJobs(wxWindow* parent, GUIContext& context);
};

}  // namespace tarvel::client
