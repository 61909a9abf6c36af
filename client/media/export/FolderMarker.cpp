#include "client/media/export/FolderMarker.h"

#include <fstream>

#include "foundation/base/text/Text.h"
#include "foundation/runtime/system/FileCopies.h"
#include "foundation/runtime/system/Paths.h"

namespace tarvel::client {

namespace fs = std::filesystem;

namespace {

constexpr char EXPLANATION[] =
    "Tarvel keeps this folder filled, and deletes all that is not its own. By this file it knows the folder again.\n";

}  // namespace

bool HasMarker(const fs::path& folder, const std::vector<Bytes>& ids) {
    std::ifstream file(folder / FOLDER_MARKER_NAME);
    std::string explanation, id;
    std::getline(file, explanation);
    std::getline(file, id);
    return std::ranges::any_of(ids, [&](const Bytes& own) { return own.ToHex() == Trim(id); });
}

void WriteMarker(const fs::path& folder, const Bytes& id) {
    const fs::path path = folder / FOLDER_MARKER_NAME;
    WriteFile(path, Bytes(EXPLANATION + id.ToHex() + "\n"));
    MakeFileWritable(path);  // other users of the drive may read it
}

}  // namespace tarvel::client
