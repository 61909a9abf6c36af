#include "foundation/runtime/InstallCheck.h"

#include <fmt/format.h>

#include "foundation/base/Exceptions.h"

namespace tarvel {

void CheckInstallation(const std::filesystem::path& folder) {
    // This build uses the system's libraries. Copies beside the programs are left from a build that brought its own,
    // and its launcher would load them instead.
    for (const char* library : {"libstdc++.so.6", "libz.so.1"}) {
        std::error_code ignored;
        if (!std::filesystem::exists(folder / library, ignored)) continue;
        throw TarvelException(fmt::format(
            "Client needs a clean install! The installation folder still holds files of an older build, such as "
            "\"{}\", and the two do not work together. Please move your database away, delete everything else in "
            "\"{}\", and install again. The program will now exit.",
            library, folder.string()));
    }
}

}  // namespace tarvel
