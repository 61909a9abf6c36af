#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "foundation/base/Bytes.h"

// Dragging files of the library to other pages and to other programs. GUI thread only.

namespace tarvel::client {

class GUIContext;
class MediaResult;

inline constexpr char MEDIA_DRAG_FORMAT[] = "application/tarvel-media";

// What a drag carries in MEDIA_DRAG_FORMAT.
struct DraggedMedia {
    std::optional<Bytes> page_key;  // of the page that the files come from
    std::vector<Hash> hashes;

    std::string Encode() const;
    static DraggedMedia Decode(std::string_view text);  // throws SerialisationException
};

// What a drag offers to other programs. Only temporary copies are ever movable, never the files in the store.
struct DraggedPaths {
    std::vector<std::filesystem::path> paths;
    bool movable = false;
};
DraggedPaths PrepareDraggedPaths(GUIContext& context, const std::vector<std::shared_ptr<MediaResult>>& files,
                                 bool alt_down);

// Starts to drag the files: see StartDrag.
void DoFileExportDragDrop(wxWindow* window, GUIContext& context, const std::optional<Bytes>& page_key,
                          const std::vector<std::shared_ptr<MediaResult>>& files, bool alt_down,
                          std::function<void()> on_taken);

}  // namespace tarvel::client
