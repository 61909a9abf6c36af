#pragma once

#include "client/core/services/Service.h"
#include "client/gui/widgets/controls/Containers.h"
#include "client/gui/widgets/windows/WindowTasks.h"
#include "foundation/base/text/Print.h"

namespace tarvel::client {

class BetterButton;
class BetterStaticText;

// One box of a service's page in "review services". It follows topic::service_updated.
class ReviewServiceBox : public StaticBox {
public:
    void Start();  // shows the service, now and after each change

protected:
    ReviewServiceBox(wxWindow* parent, GUIContext& context, ServicePtr service, std::string_view title);

    virtual void ShowService() {}
    void QueueShowService();  // several calls during one event give one ShowService

    template <class T>
    std::shared_ptr<T> GetServiceAs() const {
        return {service_, &dynamic_cast<T&>(*service_)};
    }

    // Like WindowTasks::Run, but a failure is only logged: the service may just have been deleted.
    template <class Work, class Then>
    void Read(Work work, Then then) {
        tasks_.Run("review service", std::move(work), std::move(then),
                   {.on_error = [](std::exception_ptr error) { PrintException(error); }});
    }

    bool ConfirmDoIt(std::string_view question);  // "do it" or "forget it", for what cannot be undone

    // For the local booru and the client API: whether it runs, and on which ports.
    std::string GetLocalServerStatus(std::string_view name) const;

    GUIContext& context_;
    ServicePtr service_;
    WindowTasks tasks_{this};

private:
    bool show_is_queued_ = false;
};

}  // namespace tarvel::client
