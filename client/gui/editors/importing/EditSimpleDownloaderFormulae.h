#pragma once

class wxWindow;

namespace tarvel::client {

class GUIContext;

// Runs the dialog that edits the simple downloader's formulae, and on OK puts them into the options. GUI thread only.
void EditSimpleDownloaderFormulae(wxWindow* parent, GUIContext& context);

}  // namespace tarvel::client
