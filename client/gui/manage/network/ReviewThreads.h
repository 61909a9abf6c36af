#pragma once

#include "client/gui/widgets/windows/Panels.h"

namespace tarvel {
class TarvelController;
}

namespace tarvel::client {

// A snapshot of the client's threads and what each is doing.
class ReviewThreads : public ReviewPanel {
public:
    ReviewThreads(wxWindow* parent, const TarvelController& controller);
};

}  // namespace tarvel::client
