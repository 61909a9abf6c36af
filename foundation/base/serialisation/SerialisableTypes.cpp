#include "foundation/base/serialisation/SerialisableTypes.h"

#include <array>
#include <cstddef>

namespace tarvel {

namespace {

constexpr std::array<const char*, 79> NAMES = {
    "Base Serialisable Object",
    "Named Base Serialisable Object",
    "Shortcut Set",
    "Subscription",
    "",
    "Gallery Identifier",
    "Tag Import Options",
    "File Import Options",
    "Import File Status Cache",
    "Local File Import",
    "",
    "",
    "Client Page Management Controller",
    "GUI Session",
    "File Search Predicate",
    "File Search Context",
    "Export Folder",
    "Watcher",
    "Simple Downloader Import",
    "Import Folder",
    "Multiple Gallery Import",
    "Serialisable Dictionary",
    "Client Options",
    "Content",
    "Petition",
    "Account Identifier",
    "Serialisable List",
    "HTML Parsing Formula",
    "URL Import",
    "Content Parsing Link",
    "Content Parser",
    "JSON Parsing Formula",
    "File Lookup Script",
    "Serialisable Dictionary With Bytestring Key/Value Support",
    "Content Update",
    "Credentials",
    "Definitions Update",
    "Metadata",
    "Bandwidth Rules",
    "Bandwidth Tracker",
    "Client To Server Update",
    "Shortcut",
    "Application Command",
    "Duplicate Action Options",
    "Tag Filter Rules",
    "Bandwidth Manager",
    "Session Manager",
    "Network Context",
    "Login Manager",
    "Media Sort",
    "URL Class",
    "String Match",
    "Checker Timing Options",
    "Domain Manager",
    "Subscription Query",
    "String Converter",
    "Filename Tagging Options",
    "File Import",
    "Page Parser",
    "Compound Parsing Formula",
    "Context Variable Formula",
    "Tag Summary Generator",
    "HTML Parsing Rule",
    "Simple Downloader Parsing Formula",
    "Multiple Watcher",
    "Service Tag Import Options",
    "Gallery Log Entry",
    "Gallery Log",
    "Gallery Import",
    "Gallery URL Generator",
    "Nested Gallery URL Generator",
    "Domain Metadata",
    "Login Credential Definition",
    "Login Script - Domain",
    "Login Step",
    "Client API Manager",
    "Client API Permissions",
    "Service Keys To Tags",
    "Media Collect",
};

}  // namespace

const char* GetSerialisableTypeName(int type) {
    return type >= 0 && type < static_cast<int>(NAMES.size()) ? NAMES[static_cast<std::size_t>(type)] : "";
}

}  // namespace tarvel
