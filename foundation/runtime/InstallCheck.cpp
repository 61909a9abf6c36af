#include "foundation/runtime/InstallCheck.h"

#include <fmt/format.h>

#include "foundation/base/Exceptions.h"
#include "foundation/base/text/Print.h"

namespace tarvel {

void CheckInstallation(const std::filesystem::path& folder, const std::function<void(const std::string&)>& show) {
    // This build uses the system's libraries. Copies beside the programs are left from a build that brought its own,
    // and its launcher would load them instead.
    for (const char* library : {"libstdc++.so.6", "libz.so.1"}) {
        std::error_code ignored;
        if (!std::filesystem::exists(folder / library, ignored)) continue;
        std::string message = fmt::format(
            "The installation folder still holds files of an older build, such as \"{}\". The two do not work "
            "together, so a clean install is needed: please move your database away, delete everything else in \"{}\", "
            "and install again. The program will now exit.",
            library, folder.string());
        if (show) show(message);
        Print(message);
        throw TarvelException("Client needs a clean install!");
    }
}

}  // namespace tarvel
