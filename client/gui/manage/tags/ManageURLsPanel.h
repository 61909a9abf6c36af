#pragma once

#include "client/gui/manage/tags/KnownURLsEditor.h"
#include "client/gui/widgets/lists/BetterListCtrl.h"
#include "client/gui/widgets/windows/Panels.h"
#include "client/gui/widgets/windows/ShortcutsHandler.h"

namespace tarvel::client {

class GUIContext;
class TextCtrl;

// Edits the known URLs of some files, and writes the changes on OK. GUI thread only.
class ManageURLsPanel : public ManagePanel {
public:
    ManageURLsPanel(wxWindow* parent, GUIContext& context, const std::vector<MediaPtr>& media);

    void CommitChanges() override;
    bool HasChanges() override;
    bool ProcessApplicationCommand(const ApplicationCommand& command);

private:
    void EnterInput();
    void Paste();
    void AddURLs(std::vector<std::string> urls, const char* failure_message);
    void RemoveSelected();
    void EditSelected();

    GUIContext& context_;
    KnownURLsEditor editor_;
    BetterListCtrl<std::string>* list_;
    TextCtrl* input_;
    ShortcutsHandler shortcuts_{
        this, {"media", "main_gui"}, [this](auto& command) { return ProcessApplicationCommand(command); }};
};

}  // namespace tarvel::client
