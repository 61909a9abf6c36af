#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <tuple>
#include <utility>
#include <vector>

#include "client/core/ClientConstants.h"
#include "client/core/display/Colour.h"
#include "foundation/base/Snapshot.h"
#include "foundation/base/model/Constants.h"
#include "foundation/base/serialisation/Yaml.h"

namespace tarvel::client {

// The older settings, stored apart from ClientOptions. New ones go there.
//
// The controller owns those in force as a Snapshot, from which any thread reads; the window replaces them whole:
//
//     if (legacy_options.Load()->confirm_trash) ...
//
// Sizes are in bytes and times in seconds unless said otherwise.
struct LegacyOptions {
    struct FileSystemPredicates {  // what the editors of search terms begin with
        std::tuple<std::string, std::string, std::tuple<int, int, int, int>> age{"<", "delta", {0, 0, 7, 0}};
        std::pair<std::string, int64_t> duration{">", 0};
        std::pair<std::string, int64_t> height{"=", 1080};
        int64_t limit = 600;
        std::vector<Mime> mime{IMAGES.begin(), IMAGES.end()};
        std::pair<std::string, int64_t> num_tags{"<", 4};
        std::tuple<std::string, int64_t, int64_t> ratio{"=", 16, 9};
        std::tuple<std::string, int64_t, int64_t> size{"<", 200, 1024};
        std::pair<std::string, int64_t> width{"=", 1920};
        std::pair<std::string, int64_t> num_words{"<", 30000};
        std::tuple<std::string, int64_t, int64_t> num_pixels{"≈", 2, 1000000};
        int64_t hamming_distance = 5;

        YamlValue ToYaml() const;
        static FileSystemPredicates FromYaml(const YamlValue& value);
    };

    using NamespaceSort = std::pair<std::string, std::vector<std::string>>;  // "namespaces" and their names
    using RGB = std::tuple<int, int, int>;

    bool play_dumper_noises = true;
    std::optional<std::string> export_path;
    int64_t hpos = 400;  // where the main window is split
    int64_t vpos = 700;
    int64_t thumbnail_cache_size = 25 << 20;
    int64_t preview_cache_size = 15 << 20;
    int64_t fullscreen_cache_size = 150 << 20;
    std::pair<int, int> thumbnail_dimensions{150, 125};
    std::optional<Bytes> password;  // the SHA-256 of what is asked for at start
    std::string default_gui_session = "last session";

    std::optional<int64_t> idle_period = 1800;       // none: whatever the user does
    std::optional<int64_t> idle_mouse_period = 600;  // the same
    std::optional<int64_t> idle_cpu_max = 50;        // percent; none: the processor never counts as busy
    bool idle_normal = true;
    IdleShutdownAction idle_shutdown = IDLE_ON_SHUTDOWN_ASK_FIRST;
    int64_t idle_shutdown_max_minutes = 5;
    int64_t maintenance_delete_orphans_period = 259200;

    std::optional<int64_t> trash_max_age = 72;     // hours
    std::optional<int64_t> trash_max_size = 2048;  // MiB
    bool remove_trashed_files = false;             // from pages
    bool remove_filtered_files = false;
    std::optional<int64_t> gallery_file_limit = 2000;
    bool always_embed_autocompletes = !PLATFORM_WINDOWS;
    bool confirm_trash = true;
    bool confirm_archive = true;
    bool delete_to_recycle_bin = true;
    double animation_start_position = 0.0;  // part of its length
    bool hide_preview = false;
    std::vector<std::pair<std::string, std::string>> regex_favourites;  // patterns and their descriptions

    FileSystemPredicates file_system_predicates;
    std::map<std::optional<std::string>, RGB> namespace_colours;  // no namespace: for those without an entry
    std::vector<NamespaceSort> sort_by;
    bool show_all_tags_in_autocomplete = true;
    YamlValue proxy;
    bool confirm_client_exit = false;
    ServiceKey default_tag_repository = DEFAULT_LOCAL_TAG_SERVICE_KEY;
    TagSortType default_tag_sort = SORT_BY_LEXICOGRAPHIC_ASC;

    bool pause_export_folders_sync = false;
    bool pause_import_folders_sync = false;
    bool pause_repo_sync = false;
    bool pause_subs_sync = false;
    std::pair<bool, std::optional<std::pair<int, int>>> rating_dialog_position{false, std::nullopt};

    LegacyOptions();  // the defaults

    Colour GetNamespaceColour(const std::string& tag_namespace) const;

    // The stored form. Keys that are missing keep their defaults, and so do values that do not fit; others that only
    // another version of the program knows stay in store.
    YamlValue ToYaml() const;
    static LegacyOptions FromYaml(const YamlValue& stored);

private:
    YamlValue unknown_ = YamlValue::Map{};
};

using LegacyOptionsSnapshot = Snapshot<LegacyOptions>;

}  // namespace tarvel::client
