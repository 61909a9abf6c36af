#pragma once

namespace tarvel::client {

// Kinds of the older records in "yaml_dumps". Stored: no value changes its meaning.
enum YamlDumpType : int {
    YAML_DUMP_ID_SINGLE = 0,
    YAML_DUMP_ID_REMOTE_BOORU = 1,
    YAML_DUMP_ID_FAVOURITE_CUSTOM_FILTER_ACTIONS = 2,
    YAML_DUMP_ID_GUI_SESSION = 3,
    YAML_DUMP_ID_IMAGEBOARD = 4,  // by site
    YAML_DUMP_ID_IMPORT_FOLDER = 5,
    YAML_DUMP_ID_EXPORT_FOLDER = 6,
    YAML_DUMP_ID_SUBSCRIPTION = 7,
    YAML_DUMP_ID_LOCAL_BOORU = 8,  // by the share's key in hexadecimal
};

}  // namespace tarvel::client
