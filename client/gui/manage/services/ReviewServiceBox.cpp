#include "client/gui/manage/services/ReviewServiceBox.h"

#include <fmt/format.h>

#include "client/core/Topics.h"
#include "client/core/services/ServiceLocalServerService.h"
#include "client/core/services/ServicesManager.h"
#include "client/gui/widgets/questions/Questions.h"

namespace tarvel::client {

ReviewServiceBox::ReviewServiceBox(wxWindow* parent, GUIContext& context, ServicePtr service, std::string_view title)
    : StaticBox(parent, title), context_(context), service_(std::move(service)) {}

void ReviewServiceBox::Start() {
    tasks_.Subscribe(topic::service_updated, [this](const ServicePtr& service) {
        if (service->GetServiceKey() != service_->GetServiceKey()) return;
        // A worker may publish an object that an edit has replaced since.
        if (context_.services().ServiceExists(service->GetServiceKey())) {
            service_ = context_.services().GetService(service->GetServiceKey());
        }
        QueueShowService();
    });
    ShowService();
}

void ReviewServiceBox::QueueShowService() {
    if (std::exchange(show_is_queued_, true)) return;
    tasks_.Post([this] {
        show_is_queued_ = false;
        ShowService();
    });
}

bool ReviewServiceBox::ConfirmDoIt(std::string_view question) {
    return Confirm(this, question, {.yes_label = "do it", .no_label = "forget it", .focus_no = true});
}

std::string ReviewServiceBox::GetLocalServerStatus(std::string_view name) const {
    const auto service = GetServiceAs<ServiceLocalServerService>();
    if (!service->GetPort()) return fmt::format("The {} is not running.", name);
    std::string status = fmt::format("The {} should be running on port {}.", name, *service->GetPort());
    if (auto port = service->GetUPnPPort())
        status += fmt::format(" It should be open via UPnP on external port {}.", *port);
    return status;
}

}  // namespace tarvel::client
