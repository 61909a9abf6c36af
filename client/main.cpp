#include "client/controller/Boot.h"
#include "client/gui/shell/App.h"
#include "client/gui/shell/WindowedGUI.h"

int main(int argc, char** argv) {
    using namespace tarvel::client;
    bool has_display = false;
    const int exit_code = RunClient(argc, argv, [&]() -> std::unique_ptr<ClientGUI> {
        has_display = App::Start();
        return has_display ? std::make_unique<WindowedGUI>() : nullptr;
    });
    if (has_display) App::Stop();
    return exit_code;
}
