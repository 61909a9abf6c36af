#include "client/db/common/SideFiles.h"

#include <ctime>

#include <fmt/format.h>

#include "foundation/base/Clock.h"
#include "foundation/base/model/Keys.h"
#include "foundation/runtime/system/FileCopies.h"
#include "foundation/runtime/system/Paths.h"

namespace tarvel::client {

std::filesystem::path WriteSideFile(const std::filesystem::path& folder, const std::string& description,
                                    const Bytes& data) {
    std::time_t now = GetNow();
    std::tm local{};
    localtime_r(&now, &local);
    char time[32];
    std::strftime(time, sizeof(time), "%Y-%m-%d %H-%M-%S", &local);
    std::filesystem::path path = folder / SanitizeFilename(fmt::format("({}) at {} {}.json", description, time,
                                                                       GenerateKey().ToHex().substr(0, 8)));
    WriteFile(path, data);
    return path;
}

}  // namespace tarvel::client
