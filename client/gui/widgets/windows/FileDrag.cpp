#include "client/gui/widgets/windows/FileDrag.h"

#include <utility>

#include <wx/dataobj.h>

#include "client/gui/widgets/windows/Drag.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "client/media/results/MediaResult.h"
#include "client/media/store/ClientFilesManager.h"
#include "foundation/base/serialisation/Json.h"
#include "foundation/runtime/system/DriveCalls.h"
#include "foundation/runtime/system/FileCopies.h"

namespace tarvel::client {

namespace {

constexpr size_t MAX_COPIED_FILES = 50;
constexpr int64_t MAX_COPIED_BYTES = 200 << 20;

}  // namespace

std::string DraggedMedia::Encode() const {
    return DumpJson(ToJsonList(page_key, hashes));
}

DraggedMedia DraggedMedia::Decode(std::string_view text) {
    DraggedMedia media;
    ReadJsonList(ParseJson(text), media.page_key, media.hashes);
    return media;
}

DraggedPaths PrepareDraggedPaths(GUIContext& context, const std::vector<MediaResultPtr>& files, bool alt_down) {
    DraggedPaths stored;
    int64_t total_size = 0;
    for (const MediaResultPtr& file : files) {
        stored.paths.push_back(context.files().LocklessGetFilePath(file->GetHash(), file->GetMime(), false));
        total_size += file->GetSize().value_or(0);
    }

    // Some programs only accept files that they may move.
    const ClientOptions& options = context.options();
    const bool wanted =
        options.GetBoolean("discord_dnd_fix") || (alt_down && options.GetBoolean("secret_discord_dnd_fix"));
    if (!wanted || files.size() > MAX_COPIED_FILES || total_size >= MAX_COPIED_BYTES) return stored;
    const auto folder = context.GetTemporaryFolder();
    if (!folder || !std::filesystem::is_directory(*folder)) return stored;

    // Where that takes long, the copies are there for a later drag.
    const auto make_copies = [paths = stored.paths, folder = *folder]() -> std::optional<DraggedPaths> {
        DraggedPaths copies{.paths = {}, .movable = true};
        for (const std::filesystem::path& path : paths) {
            const std::filesystem::path& copy = copies.paths.emplace_back(folder / path.filename());
            if (!std::filesystem::exists(copy) && !MirrorFile(path, copy, OnDisk::LATER)) return std::nullopt;
        }
        return copies;
    };
    return AskDrive(*folder, make_copies).value_or(std::nullopt).value_or(stored);
}

void DoFileExportDragDrop(wxWindow* window, GUIContext& context, const std::optional<Bytes>& page_key,
                          const std::vector<MediaResultPtr>& files, bool alt_down, std::function<void()> on_taken) {
    DraggedMedia media{page_key, {}};
    for (const MediaResultPtr& file : files) media.hashes.push_back(file->GetHash());
    const std::string encoded = media.Encode();
    const DraggedPaths offered = PrepareDraggedPaths(context, files, alt_down);

    auto data = std::make_unique<wxDataObjectComposite>();
    auto* media_data = new wxCustomDataObject(wxDataFormat(MEDIA_DRAG_FORMAT));
    media_data->SetData(encoded.size(), encoded.data());
    data->Add(media_data, true);
    auto* file_data = new wxFileDataObject;
    for (const std::filesystem::path& path : offered.paths) file_data->AddFile(wxString::FromUTF8(path.string()));
    data->Add(file_data);
    StartDrag(window, std::move(data), offered.movable ? DragActions::COPY_OR_MOVE : DragActions::COPY,
              std::move(on_taken));
}

}  // namespace tarvel::client
