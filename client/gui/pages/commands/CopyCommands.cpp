#include "client/gui/pages/commands/CopyCommands.h"

#include "client/controller/GUIThread.h"
#include "client/core/db_actions/ServiceActions.h"
#include "client/core/services/ServiceIPFS.h"
#include "client/core/services/ServicesManager.h"
#include "client/gui/pages/commands/FileCommands.h"
#include "client/gui/widgets/toolkit/BitmapManager.h"
#include "client/gui/widgets/windows/Clipboard.h"
#include "client/gui/widgets/windows/DesktopDialogs.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "client/media/db_actions/FileActions.h"
#include "client/media/rendering/RenderedImageCache.h"
#include "client/media/store/ClientFilesManager.h"
#include "foundation/base/text/Print.h"
#include "foundation/base/text/Text.h"
#include "foundation/runtime/threads/Publisher.h"
#include "foundation/runtime/threads/ThreadShutdown.h"
#include "foundation/runtime/threads/Workers.h"

namespace tarvel::client {

namespace {

constexpr double RENDER_TIMEOUT = 15;  // seconds

std::vector<std::filesystem::path> FindPaths(GUIContext& context, const std::vector<MediaResultPtr>& files) {
    std::vector<std::filesystem::path> paths;
    for (const MediaResultPtr& file : files)
        paths.push_back(context.files().GetFilePath(file->GetHash(), file->GetMime()));
    return paths;
}

void CopyAsHex(GUIContext& context, const std::vector<Bytes>& hashes) {
    std::vector<std::string> lines;
    for (const Bytes& hash : hashes) lines.push_back(hash.ToHex());
    CopyLinesToClipboard(context, lines);
}

void CopyHashes(wxWindow* parent, GUIContext& context, std::vector<MediaResultPtr> files, const std::string& hash_type,
                std::string_view none_is_local) {
    if (files.empty()) return;
    if (hash_type == "sha256") return CopyAsHex(context, GetHashList(files));
    std::erase_if(files, [](const MediaResultPtr& file) { return !file->GetLocationsManager()->IsLocal(); });
    if (files.empty()) return ShowMessageBox(parent, none_is_local);
    context.workers().CallToThread("copy hashes", [&context, hashes = GetHashList(files), hash_type] {
        CopyAsHex(context, context.db().Read(action::file_hashes, hashes, "sha256", hash_type));
    });
}

}  // namespace

void CopyLinesToClipboard(GUIContext& context, const std::vector<std::string>& lines) {
    if (!lines.empty()) context.publisher().pub(topic::clipboard, JoinTexts(lines, PLATFORM_WINDOWS ? "\r\n" : "\n"));
}

void CopyBMPToClipboard(wxWindow* parent, GUIContext& context, const MediaResultPtr& file) {
    if (!file->IsStaticImage()) {
        return ShowMessageBox(parent, "Sorry, cannot take bmps of anything but static images right now!");
    }
    context.workers().CallToThread("copy bitmap", [&context, renderer = context.image_cache().GetImageRenderer(*file)] {
        const double deadline = GetNowPrecise() + RENDER_TIMEOUT;
        while (!renderer->IsReady()) {
            if (TimeHasPassedPrecise(deadline)) {
                throw TarvelException(
                    "The image did not render in fifteen seconds, so the attempt to copy it to the clipboard was "
                    "abandoned.");
            }
            SleepUnlessShuttingDown(0.1);
        }
        if (renderer->HasFailed()) return;  // the renderer has shown its error
        context.gui_thread().Post([renderer] { BitmapToClipboard(GetWxBitmap(renderer->GetPixels())); });
    });
}

void CopyFilesToClipboard(GUIContext& context, const std::vector<MediaResultPtr>& local_files) {
    if (local_files.empty()) return;
    context.workers().CallToThread("copy files", [&context, local_files] {
        context.publisher().pub(topic::clipboard, FindPaths(context, local_files));
    });
}

void CopyPathsToClipboard(GUIContext& context, const std::vector<MediaResultPtr>& local_files) {
    context.workers().CallToThread("copy paths", [&context, local_files] {
        const std::vector<std::filesystem::path> paths = FindPaths(context, local_files);
        CopyLinesToClipboard(context, {paths.begin(), paths.end()});
    });
}

void CopyHashToClipboard(wxWindow* parent, GUIContext& context, const MediaResultPtr& file,
                         const std::string& hash_type) {
    CopyHashes(parent, context, {file}, hash_type,
               "Unfortunately, you do not have that file in your database, so its non-sha256 hashes are unknown.");
}

void CopyHashesToClipboard(wxWindow* parent, GUIContext& context, const std::vector<MediaResultPtr>& files,
                           const std::string& hash_type) {
    CopyHashes(parent, context, files, hash_type,
               "Unfortunately, none of those files are in your database, so their non-sha256 hashes are unknown.");
}

void CopyServiceFilenamesToClipboard(GUIContext& context, const std::vector<MediaResultPtr>& files,
                                     const ServiceKey& service_key) {
    Hashes hashes;
    for (const MediaResultPtr& file : files) {
        if (file->GetLocationsManager()->current.contains(service_key)) hashes.insert(file->GetHash());
    }
    if (hashes.empty()) return ShowText("Could not find any files with the requested service!");

    const auto ipfs = std::dynamic_pointer_cast<ServiceIPFS>(context.services().GetService(service_key));
    const std::string prefix = ipfs ? ipfs->GetMultihashPrefix() : "";
    context.workers().CallToThread("copy service filenames", [&context, service_key, hashes, prefix] {
        std::vector<std::string> names = context.db().Read(action::service_filenames, service_key, hashes);
        if (names.empty()) return ShowText("Could not find any service filenames for that selection!");
        for (std::string& name : names) name.insert(0, prefix);
        CopyLinesToClipboard(context, names);
    });
}

}  // namespace tarvel::client
