#pragma once

#include <optional>
#include <string>

namespace tarvel::client {

// The main window's commands for import and export folders. They are called on the GUI thread and return at once.

class FrameGUI;

// These mark the named folder, or all that are not paused, to work now, and wake their daemon.
void CheckImportFolder(FrameGUI& frame, std::optional<std::string> name = std::nullopt);
void RunExportFolder(FrameGUI& frame, std::optional<std::string> name = std::nullopt);

// These open the editor as soon as no folder of the kind is at work.
void ManageImportFolders(FrameGUI& frame);
void ManageExportFolders(FrameGUI& frame);

}  // namespace tarvel::client
