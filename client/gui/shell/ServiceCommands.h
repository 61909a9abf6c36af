#pragma once

#include "foundation/base/Bytes.h"

// The commands of the main window's menus that concern repositories, the server and IPFS. They ask their questions on
// the GUI thread, and leave whatever waits for a server to workers.

namespace tarvel::client {

class FrameGUI;

void ManageServices(FrameGUI& frame);
void UploadPending(FrameGUI& frame, const ServiceKey& service_key);
void ImportUpdateFiles(FrameGUI& frame);
void StartIPFSDownload(FrameGUI& frame);

void AutoRepoSetup(FrameGUI& frame);    // adds the public tag repository
void AutoServerSetup(FrameGUI& frame);  // starts a server beside the client, with a tag and a file repository

// ---- for administrators

void ShowAccountInfo(FrameGUI& frame, const ServiceKey& service_key);
void FetchIP(FrameGUI& frame, const ServiceKey& service_key);
void ManageAccountTypes(FrameGUI& frame, const ServiceKey& service_key);
void ManageServerServices(FrameGUI& frame, const ServiceKey& service_key);
void BackupService(FrameGUI& frame, const ServiceKey& service_key);

}  // namespace tarvel::client
