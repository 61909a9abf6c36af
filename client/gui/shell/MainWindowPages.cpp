#include "client/gui/shell/MainWindowPages.h"

#include "client/controller/GUIThread.h"
#include "client/gui/shell/FrameGUI.h"
#include "client/gui/shell/URLRouter.h"
#include "client/gui/shell/WindowedGUI.h"
#include "foundation/base/Clock.h"

namespace tarvel::client {

template <class Function>
auto MainWindowPages::Call(Function function) {
    GUIThread& gui_thread = GUIContext::Current().gui_thread();
    auto get_frame = [&gui = gui_]() -> FrameGUI& {
        if (!gui.GetMainWindow()) throw ShutdownException("Application is shutting down!");
        return *gui.GetMainWindow();
    };
    while (!gui_thread.CallBlocking([get_frame] { return get_frame().IsSessionLoaded(); })) Sleep(0.05);
    return gui_thread.CallBlocking([get_frame, function] { return function(get_frame()); });
}

PagesAccess::URLImportResult MainWindowPages::ImportURLFromAPI(const URLImport& import) {
    return Call([import](FrameGUI& frame) { return frame.url_router().ImportURLFromAPI(import); });
}

void MainWindowPages::ShowPage(const Bytes& page_key) {
    Call([page_key](FrameGUI& frame) { frame.ShowPage(page_key); });
}

JsonMap MainWindowPages::GetCurrentSessionPageAPIInfoDict() {
    return Call([](FrameGUI& frame) { return frame.notebook().GetSessionAPIInfoDict(true); });
}

std::optional<JsonMap> MainWindowPages::GetPageAPIInfoDict(const Bytes& page_key, bool simple) {
    return Call([page_key, simple](FrameGUI& frame) {
        const NotebookTab* tab = frame.notebook().GetPageFromPageKey(page_key);
        return tab ? std::optional(tab->GetAPIInfoDict(simple)) : std::nullopt;
    });
}

}  // namespace tarvel::client
