#include "client/gui/shell/ProgressWindow.h"

#include <future>

#include <wx/evtloop.h>

#include "client/gui/widgets/controls/Kit.h"
#include "foundation/base/Snapshot.h"

namespace tarvel::client {

void RunInProgressWindow(const std::string& title, const std::function<void(const ClientGUI::ShowProgress&)>& work) {
    wxDialog window(nullptr, wxID_ANY, ToWx(title), wxDefaultPosition, wxDefaultSize, wxCAPTION);
    auto* label = new BetterStaticText(&window, title, wxST_ELLIPSIZE_MIDDLE);
    auto* gauge = new wxGauge(&window, wxID_ANY, 100);
    SetMinSizeInCharacters(gauge, 64);
    window.SetSizerAndFit(Column({{Column({label, Gap(), gauge}), wxSizerFlags(1).Expand().Border(wxALL, 16)}}));
    window.SetEscapeId(wxID_NONE);
    window.Bind(wxEVT_CLOSE_WINDOW, [](wxCloseEvent&) {});  // the work cannot be cancelled
    window.CentreOnScreen();
    window.Show();

    Snapshot<std::string> text(std::make_shared<std::string>(title));
    std::future<void> result = std::async(std::launch::async, [&] {
        work([&text](std::string_view latest) { text.Store(std::make_shared<std::string>(latest)); });
    });

    wxGUIEventLoop loop;
    wxTimer timer(&window);
    window.Bind(wxEVT_TIMER, [&](wxTimerEvent&) {
        label->SetText(*text.Load());
        gauge->Pulse();
        if (result.wait_for(std::chrono::seconds(0)) != std::future_status::ready) return;
        timer.Stop();
        loop.ScheduleExit();
    });
    timer.Start(100);
    loop.Run();
    result.get();
}

}  // namespace tarvel::client
