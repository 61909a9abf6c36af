#pragma once

#include "client/gui/widgets/windows/GUIContext.h"
#include "client/gui/widgets/windows/Panels.h"

namespace tarvel::client {

// A snapshot of the network engine's queues.
class ReviewNetworkJobs : public ReviewPanel {
public:
    ReviewNetworkJobs(wxWindow* parent, GUIContext& context);
};

}  // namespace tarvel::client
