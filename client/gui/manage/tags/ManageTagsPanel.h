#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "client/gui/widgets/windows/Panels.h"
#include "client/gui/widgets/windows/ShortcutsHandler.h"
#include "client/gui/widgets/windows/WindowTasks.h"
#include "client/media/lists/Media.h"

namespace tarvel::client {

class ManageTagsPage;
class ServiceNotebook;

// Edits the tags of some files, with a page for each tag service. In a dialog it edits copies of the files and writes
// on OK. In a frame over a media viewer it writes each change at once, and follows the viewer from file to file.
// GUI thread only.
class ManageTagsPanel : public ManagePanel {
public:
    struct Viewer {
        Bytes canvas_key;
        std::function<void()> take_focus;
    };

    // The tag boxes count the files of `file_service_key`.
    ManageTagsPanel(wxWindow* parent, GUIContext& context, const ServiceKey& file_service_key,
                    const std::vector<MediaPtr>& media, std::optional<Viewer> viewer = std::nullopt);

    void CommitChanges() override;
    bool HasChanges() override;
    void TryToClose() override;  // of the frame
    void CleanBeforeDestroy() override;
    void SetFocus() override;  // goes to the tag box of the current page

    bool ProcessApplicationCommand(const ApplicationCommand& command);

private:
    void FollowViewer();
    void CanvasHasNewMedia(const Bytes& canvas_key, const MediaPtr& media);

    GUIContext& context_;
    const std::optional<Viewer> viewer_;
    ServiceNotebook* notebook_;
    std::vector<ManageTagsPage*> pages_;
    WindowTasks tasks_{this};
    ShortcutsHandler shortcuts_{
        this, {"media", "main_gui"}, [this](auto& command) { return ProcessApplicationCommand(command); }};
};

// Opens the panel in a frame over the viewer's window, or focuses the one that is open there.
void ShowManageTagsFrame(wxWindow* canvas, GUIContext& context, const ServiceKey& file_service_key,
                         const MediaPtr& media, ManageTagsPanel::Viewer viewer);

}  // namespace tarvel::client
