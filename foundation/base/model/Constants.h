#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string_view>
#include <utility>

#include "foundation/base/Bytes.h"
#include "foundation/base/model/Enumerations.h"
#include "foundation/base/model/Mimes.h"

namespace tarvel {

// Versions. Every database is brought up to the software version when it opens.
inline constexpr int SOFTWARE_VERSION = 371;
inline constexpr int NETWORK_VERSION = 18;
inline constexpr int CLIENT_API_VERSION = 11;

inline constexpr size_t TARVEL_KEY_LENGTH = 32;
inline constexpr int64_t UPDATE_DURATION = 100000;  // seconds between updates of a repository
inline constexpr size_t READ_BLOCK_SIZE = 262144;
inline constexpr std::pair<int, int> SERVER_THUMBNAIL_DIMENSIONS = {200, 200};
inline constexpr int DEFAULT_SERVER_ADMIN_PORT = 45870;
inline constexpr int DEFAULT_SERVICE_PORT = 45871;
inline const ServiceKey SERVER_ADMIN_KEY{"server admin"};
// Claims the first administrator account of a new server, unless its settings name another. The client drops an "r"
// that a typed key begins with, so this must not begin with one.
inline constexpr const char* DEFAULT_INITIAL_REGISTRATION_KEY = "open";

// How long new accounts may last, in seconds.
struct Lifetime {
    const char* text;
    std::optional<int64_t> seconds;
};
inline constexpr Lifetime lifetimes[] = {
    {"one month", 2678400},  {"three months", 8035200}, {"six months", 16070400},          {"one year", 32140800},
    {"two years", 64281600}, {"five years", 160704000}, {"does not expire", std::nullopt},
};

#if defined(_WIN32)
inline constexpr bool PLATFORM_WINDOWS = true, PLATFORM_OSX = false, PLATFORM_LINUX = false;
#elif defined(__APPLE__)
inline constexpr bool PLATFORM_WINDOWS = false, PLATFORM_OSX = true, PLATFORM_LINUX = false;
#else
inline constexpr bool PLATFORM_WINDOWS = false, PLATFORM_OSX = false, PLATFORM_LINUX = true;
#endif

// Where the program was installed. Settled at the first call from the place of the running program; the working folder
// when that cannot be told.
struct Installation {
    std::filesystem::path base_dir;
    std::filesystem::path bin_dir;          // external programs
    std::filesystem::path help_dir;         // local help pages
    std::filesystem::path static_dir;       // icons, default definitions, style sheets
    std::filesystem::path default_db_dir;   // used when no folder is given and this one can be written
    std::filesystem::path userpath_db_dir;  // used when it cannot
    std::filesystem::path license_path;
    bool running_from_osx_app = false;
};
const Installation& GetInstallation();

}  // namespace tarvel
