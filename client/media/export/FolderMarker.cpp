#include "client/media/export/FolderMarker.h"

#include <fstream>

#include "foundation/base/Exceptions.h"
#include "foundation/base/TextLookup.h"
#include "foundation/base/model/Keys.h"
#include "foundation/runtime/system/FileCopies.h"
#include "foundation/runtime/system/Paths.h"

namespace tarvel::client {

namespace fs = std::filesystem;

namespace {

constexpr char EXPLANATION[] = "By this file, Tarvel knows a folder again to which it exports. Please leave it here.\n";

// Empty: there is no marker, or a damaged one.
Bytes ReadId(const fs::path& folder) {
    std::ifstream file(folder / FOLDER_MARKER_NAME);
    std::string explanation, id;
    std::getline(file, explanation);
    std::getline(file, id);
    try {
        return Bytes::FromHex(id);
    } catch (const SerialisationException&) {
        return {};
    }
}

}  // namespace

bool HasMarker(const fs::path& folder, const std::vector<Bytes>& ids) {
    return Contains(ids, ReadId(folder));
}

Bytes MarkFolder(const fs::path& folder, ExportFolderType type) {
    const Bytes present = ReadId(folder);
    if (type == EXPORT_FOLDER_TYPE_REGULAR && !present.empty()) return present;
    const Bytes id = GenerateKey();
    const fs::path path = folder / FOLDER_MARKER_NAME;
    WriteFile(path, Bytes(EXPLANATION + id.ToHex() + "\n"));
    MakeFileWritable(path);  // other users of the drive may read it
    return id;
}

}  // namespace tarvel::client
