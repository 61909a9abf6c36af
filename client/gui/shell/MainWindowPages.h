#pragma once

#include "client/http/PagesAccess.h"

namespace tarvel::client {

class FrameGUI;
class WindowedGUI;

// The client API's way to the pages of the main window. Each call waits until the session has been loaded, and does its
// work on the GUI thread. Not for that thread itself.
class MainWindowPages : public PagesAccess {
public:
    explicit MainWindowPages(WindowedGUI& gui) : gui_(gui) {}

    URLImportResult ImportURLFromAPI(const URLImport& import) override;
    void ShowPage(const Bytes& page_key) override;
    JsonMap GetCurrentSessionPageAPIInfoDict() override;
    std::optional<JsonMap> GetPageAPIInfoDict(const Bytes& page_key, bool simple) override;

private:
    template <class Function>
    auto Call(Function function);

    WindowedGUI& gui_;
};

}  // namespace tarvel::client
