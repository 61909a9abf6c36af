#pragma once

#include "client/gui/widgets/lists/ListLayout.h"

// The size and the columns of every report list whose columns are fixed: name, rows, width of the stretching column,
// columns.
namespace tarvel::client::list_layout {

// clang-format off
inline constexpr ListLayout bandwidth_rules{"bandwidth_rules", 8, 10, {{{"max allowed", 14}, {"every", 16}}}};
inline constexpr ListLayout string_converter_transformations{"string_converter_transformations", 7, 35,
    {{{"#", 3}, {"transformation", 30}, {"result", STRETCH}}}};
inline constexpr ListLayout manage_upnp_mappings{"manage_upnp_mappings", 12, 36,
    {{{"description", STRETCH}, {"internal ip", 17}, {"internal port", 7}, {"external port", 7}, {"protocol", 5},
      {"lease", 12}}}};
inline constexpr ListLayout export_folders{"export_folders", 6, 40,
    {{{"name", 20}, {"path", STRETCH}, {"type", 12}, {"query", 16}, {"paused", 8}, {"period", 16}, {"phrase", 20}}}};
inline constexpr ListLayout export_files{"export_files", 24, 64,
    {{{"number", 8}, {"mime", 20}, {"expected path", STRETCH}}}};
inline constexpr ListLayout file_seed_cache{"file_seed_cache", 30, 30,
    {{{"#", 3}, {"source", STRETCH}, {"status", 12}, {"added", 23}, {"last modified", 23}, {"source time", 23},
      {"note", 20}}}};
inline constexpr ListLayout gallery_seed_log{"gallery_seed_log", 30, 30,
    {{{"#", 3}, {"url", STRETCH}, {"status", 12}, {"added", 23}, {"last modified", 23}, {"note", 20}}}};
inline constexpr ListLayout quick_namespaces{"quick_namespaces", 4, 20, {{{"namespace", 12}, {"regex", STRETCH}}}};
inline constexpr ListLayout import_folders{"import_folders", 8, 36,
    {{{"name", 24}, {"path", STRETCH}, {"paused", 8}, {"check period", 24}}}};
inline constexpr ListLayout filename_tagging_options{"filename_tagging_options", 5, 25,
    {{{"filename tagging options services", STRETCH}}}};
inline constexpr ListLayout paths_to_tags{"paths_to_tags", 10, 40, {{{"#", 4}, {"path", 40}, {"tags", STRETCH}}}};
inline constexpr ListLayout domains_to_login_info{"domains_to_login_info", 8, 36,
    {{{"domain", 20}, {"login script", STRETCH}, {"access given", 36}, {"active?", 8}, {"logged in now?", 28},
      {"validity", 28}, {"recent error/delay?", 21}}}};
inline constexpr ListLayout credential_definitions{"credential_definitions", 4, 16,
    {{{"name", STRETCH}, {"type", 10}, {"value", 16}}}};
inline constexpr ListLayout example_domains_info{"example_domains_info", 6, 16,
    {{{"domain", STRETCH}, {"access type", 14}, {"description", 40}}}};
inline constexpr ListLayout test_login_script_results{"test_login_script_results", 6, 20,
    {{{"step", STRETCH}, {"url", 36}, {"result", 14}}}};
inline constexpr ListLayout login_scripts{"login_scripts", 20, 24, {{{"name", STRETCH}, {"example domains", 40}}}};
inline constexpr ListLayout gallery_importers{"gallery_importers", 4, 8,
    {{{"query", STRETCH}, {"source", 11, 4}, {"f", 3}, {"s", 3}, {"status", 14, 14}, {"items", 9}, {"added", 8}}}};
inline constexpr ListLayout watchers{"watchers", 4, 8,
    {{{"subject", STRETCH}, {"f", 3}, {"c", 3}, {"status", 14, 14}, {"items", 9}, {"added", 8}}}};
inline constexpr ListLayout client_api_permissions{"client_api_permissions", 10, 36,
    {{{"name", STRETCH}, {"basic permissions", 36}, {"advanced permissions", 36}}}};
inline constexpr ListLayout ipfs_shares{"ipfs_shares", 6, 32,
    {{{"multihash", 34}, {"num files", 11}, {"total size", 12}, {"note", STRETCH}}}};
inline constexpr ListLayout local_booru_shares{"local_booru_shares", 10, 36,
    {{{"name", STRETCH}, {"info", 36}, {"expires", 24}, {"files", 12}}}};
inline constexpr ListLayout downloader_export{"downloader_export", 14, 36, {{{"name", STRETCH}, {"type", 40}}}};
inline constexpr ListLayout content_parsers{"content_parsers", 6, 24, {{{"name", STRETCH}, {"produces", 40}}}};
inline constexpr ListLayout sub_page_parsers{"sub_page_parsers", 4, 36,
    {{{"name", 24}, {"'post' separation formula", 24}, {"produces", STRETCH}}}};
inline constexpr ListLayout parsers{"parsers", 20, 24, {{{"name", STRETCH}, {"example urls", 40}, {"produces", 40}}}};
inline constexpr ListLayout default_tag_import_options{"default_tag_import_options", 15, 36,
    {{{"url class", STRETCH}, {"url type", 12}, {"defaults set?", 15}}}};
inline constexpr ListLayout gug_keys_to_display{"gug_keys_to_display", 15, 36,
    {{{"downloader", STRETCH}, {"show in main selector list?", 29}}}};
inline constexpr ListLayout url_class_keys_to_display{"url_class_keys_to_display", 15, 36,
    {{{"url class", STRETCH}, {"url type", 20}, {"display on media viewer?", 36}}}};
inline constexpr ListLayout duplicate_action_options_tag_services{"duplicate_action_options_tag_services", 5, 36,
    {{{"service name", 24}, {"action", 36}, {"tags merged", STRETCH}}}};
inline constexpr ListLayout duplicate_action_options_rating_services{"duplicate_action_options_rating_services", 5, 24,
    {{{"service name", STRETCH}, {"action", 36}}}};
inline constexpr ListLayout ngug_gugs{"ngug_gugs", 30, 74, {{{"gug name", 24}, {"available?", 20}}}};
inline constexpr ListLayout gugs{"gugs", 30, 74,
    {{{"name", 24}, {"example url", STRETCH}, {"gallery url class?", 20}}}};
inline constexpr ListLayout ngugs{"ngugs", 20, 64, {{{"name", 24}, {"gugs", STRETCH}, {"missing gugs", 14}}}};
inline constexpr ListLayout network_contexts_custom_headers{"network_contexts_custom_headers", 15, 40,
    {{{"context", 24}, {"header", 30}, {"approved?", 12}, {"reason", STRETCH}}}};
inline constexpr ListLayout regex_favourites{"regex_favourites", 8, 48,
    {{{"regex phrase", 24}, {"description", STRETCH}}}};
inline constexpr ListLayout subscription_queries{"subscription_queries", 10, 20,
    {{{"name/query", 20}, {"paused", 8}, {"status", 8}, {"last new file time", 20}, {"last check time", 20},
      {"next check time", 20}, {"file velocity", 20}, {"recent delays", 20}, {"items", 13}}}};
inline constexpr ListLayout subscriptions{"subscriptions", 12, 20,
    {{{"name", STRETCH}, {"source", 20}, {"query status", 25}, {"last new file time", 20}, {"last checked", 20},
      {"recent error/delay?", 20}, {"items", 13}, {"paused", 8}}}};
inline constexpr ListLayout url_class_path_components{"url_class_path_components", 5, 45,
    {{{"key", 14}, {"value", STRETCH}}}};
inline constexpr ListLayout url_classes{"url_classes", 15, 40,
    {{{"name", 36}, {"type", 20}, {"example (normalised) url", STRETCH}}}};
inline constexpr ListLayout url_class_api_pairs{"url_class_api_pairs", 10, 36,
    {{{"url class", STRETCH}, {"api url class", 36}}}};
inline constexpr ListLayout url_class_keys_to_parser_keys{"url_class_keys_to_parser_keys", 24, 36,
    {{{"url class", STRETCH}, {"url type", 20}, {"parser", 36}}}};
inline constexpr ListLayout manage_services{"manage_services", 25, 20,
    {{{"type", 34}, {"name", STRETCH}, {"deletable", 22}}}};
inline constexpr ListLayout mime_launch{"mime_launch", 15, 30, {{{"mime", 30}, {"launch path", STRETCH}}}};
inline constexpr ListLayout repair_locations{"repair_locations", 12, 36,
    {{{"missing location", STRETCH}, {"expected subdirectory", 23}, {"correct location", 36}, {"now ok?", 9}}}};
inline constexpr ListLayout db_migration_locations{"db_migration_locations", 8, 36,
    {{{"location", STRETCH}, {"portable?", 11}, {"free space", 12}, {"file weight", 10}, {"current usage", 24},
      {"ideal usage", 24}}}, true};
inline constexpr ListLayout bandwidth_review{"bandwidth review", 20, 30,
    {{{"name", STRETCH}, {"type", 12}, {"current usage", 12}, {"past 24 hours", 18}, {"search distance", 18},
      {"this month", 18}, {"uses non-default rules", 19}, {"blocked?", 9}}}};
inline constexpr ListLayout file_maintenance_jobs{"file maintenance jobs", 8, 48,
    {{{"job type", STRETCH}, {"scheduled jobs", 16}}}};
inline constexpr ListLayout input_local_files{"input_local_files", 12, 98,
    {{{"#", 4}, {"path", STRETCH}, {"guessed mime", 16}, {"size", 10}}}};
inline constexpr ListLayout network_jobs_review{"network jobs review", 20, 30,
    {{{"position", 20}, {"url", STRETCH}, {"status", 40}, {"current speed", 8}, {"progress", 12}}}};
inline constexpr ListLayout review_network_sessions{"review_network_sessions", 32, 34,
    {{{"network context", STRETCH}, {"cookies", 9}, {"expires", 28}}}};
inline constexpr ListLayout review_network_session{"review_network_session", 8, 18,
    {{{"name", STRETCH}, {"value", 32}, {"domain", 20}, {"path", 8}, {"expires", 28}}}};
inline constexpr ListLayout threads_review{"threads review", 20, 30,
    {{{"name", 24}, {"type", 20}, {"current job", STRETCH}}}};
inline constexpr ListLayout tag_parents{"tag_parents", 8, 25, {{{"", 6}, {"child", 25}, {"parent", STRETCH}}}};
inline constexpr ListLayout tag_siblings{"tag_siblings", 8, 40,
    {{{"", 6}, {"old", 25}, {"new", 25}, {"note", STRETCH}}}};
// clang-format on

}  // namespace tarvel::client::list_layout
