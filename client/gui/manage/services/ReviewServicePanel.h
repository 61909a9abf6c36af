#pragma once

#include <wx/panel.h>

#include "client/core/services/Service.h"
#include "client/gui/widgets/windows/GUIContext.h"

namespace tarvel::client {

// The page of one service in "review services": the boxes that its type calls for.
class ReviewServicePanel : public wxPanel {
public:
    ReviewServicePanel(wxWindow* parent, GUIContext& context, const ServicePtr& service);

    const ServiceKey& GetServiceKey() const { return service_key_; }

    // The page is empty until the first call, because some boxes make the database count millions of rows.
    void MakeBoxes();

private:
    GUIContext& context_;
    const ServiceKey service_key_;
};

}  // namespace tarvel::client
