#include "foundation/base/model/Constants.h"

#include <cstdlib>

namespace tarvel {

namespace {

namespace fs = std::filesystem;

fs::path FindBaseDir() {
    std::error_code error;
    fs::path program = fs::read_symlink("/proc/self/exe", error);
    if (!error && program.has_parent_path()) return program.parent_path();
    return fs::current_path(error);
}

Installation FindInstallation() {
    Installation result;
    result.base_dir = FindBaseDir();
    result.bin_dir = result.base_dir / "bin";
    result.help_dir = result.base_dir / "help";
    result.static_dir = result.base_dir / "static";
    result.default_db_dir = result.base_dir / "db";
    const char* home = std::getenv("HOME");
    fs::path home_dir = home ? fs::path(home) : result.base_dir;
    result.userpath_db_dir = PLATFORM_OSX ? home_dir / "Library" / "Tarvel" : home_dir / "Tarvel";
    result.license_path = result.base_dir / "license.txt";
    std::error_code error;
    result.running_from_osx_app = fs::exists(result.base_dir / "running_from_app", error);
    return result;
}

}  // namespace

const Installation& GetInstallation() {
    static const Installation installation = FindInstallation();
    return installation;
}

}  // namespace tarvel
