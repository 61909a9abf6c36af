#pragma once

// The commands of the network menu that edit what the downloader fetches and how. GUI thread only.
namespace tarvel::client {

class FrameGUI;

void ManageSubscriptions(FrameGUI& frame);  // returns at once; the dialog opens when the subscriptions are loaded
void ManageDefaultTagImportOptions(FrameGUI& frame);
void ManageDownloaderDisplay(FrameGUI& frame);
void ManageNetworkHeaders(FrameGUI& frame);

}  // namespace tarvel::client
