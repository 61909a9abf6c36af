#pragma once

#include <string>
#include <vector>

#include "client/media/results/MediaResult.h"

class wxWindow;

// Copying files, and texts about them, to the clipboard. GUI thread only. A worker does what needs the disk or the
// database, so the clipboard changes a moment later. No files leave the clipboard as it is.

namespace tarvel::client {

class GUIContext;

void CopyBMPToClipboard(wxWindow* parent, GUIContext& context, const MediaResultPtr& file);
void CopyFilesToClipboard(GUIContext& context, const std::vector<MediaResultPtr>& local_files);
void CopyPathsToClipboard(GUIContext& context, const std::vector<MediaResultPtr>& local_files);

// The type is "sha256", "md5", "sha1" or "sha512". Only local files have the last three.
void CopyHashToClipboard(wxWindow* parent, GUIContext& context, const MediaResultPtr& file,
                         const std::string& hash_type);
void CopyHashesToClipboard(wxWindow* parent, GUIContext& context, const std::vector<MediaResultPtr>& files,
                           const std::string& hash_type);

// The names under which a service has the files, such as IPFS multihashes.
void CopyServiceFilenamesToClipboard(GUIContext& context, const std::vector<MediaResultPtr>& files,
                                     const ServiceKey& service_key);

void CopyLinesToClipboard(GUIContext& context, const std::vector<std::string>& lines);  // any thread

}  // namespace tarvel::client
