#pragma once

#include <vector>

#include "client/core/services/Service.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "client/gui/widgets/windows/Panels.h"

namespace tarvel::client {

class ServiceSettingsBox;
class TextCtrl;

// Edits a service of any type, with the boxes that its type calls for. Settings without a box pass through unchanged.
class EditClientServicePanel : public EditPanel<ServicePtr> {
public:
    EditClientServicePanel(wxWindow* parent, GUIContext& context, const Service& service);

    ServicePtr GetValue() override;

protected:
    std::string DescribeValue() override;

private:
    const ServiceKey service_key_;
    const ServiceType service_type_;
    const ServiceDictionaryPtr settings_;
    TextCtrl* name_;
    std::vector<ServiceSettingsBox*> boxes_;
};

}  // namespace tarvel::client
