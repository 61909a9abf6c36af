#pragma once

class wxMenu;

namespace tarvel::client {

class FrameGUI;

// The submenus of the debug menu that do something at once. GUI thread only.
void FillGUIActionsMenu(wxMenu* menu, FrameGUI& frame);
void FillDataActionsMenu(wxMenu* menu, FrameGUI& frame);
void FillNetworkActionsMenu(wxMenu* menu, FrameGUI& frame);

}  // namespace tarvel::client
