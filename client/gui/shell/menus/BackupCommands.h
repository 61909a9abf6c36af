#pragma once

namespace tarvel::client {

class FrameGUI;

// The backup commands of the database menu. Both ask first. GUI thread only.
void SetupBackupPath(FrameGUI& frame);
void BackupDatabase(FrameGUI& frame);

}  // namespace tarvel::client
