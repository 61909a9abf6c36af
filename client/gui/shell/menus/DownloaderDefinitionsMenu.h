#pragma once

#include <wx/menu.h>

namespace tarvel::client {

// The items of the network menu that edit, import and export downloader definitions and logins. GUI thread only.

class FrameGUI;

void FillDownloaderDefinitionsMenu(wxMenu* menu, FrameGUI& frame);
void AppendImportDownloadersItem(wxMenu* menu, FrameGUI& frame);
void AppendManageLoginsItem(wxMenu* menu, FrameGUI& frame);

}  // namespace tarvel::client
