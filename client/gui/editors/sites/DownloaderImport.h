#pragma once

#include <filesystem>

#include "client/gui/editors/sites/DownloaderObjects.h"

namespace tarvel::client {

// Reads downloaders that others have shared as PNG files, and adds them to the client. No windows; thread-safe.

struct DownloaderImport {
    std::vector<std::string> messages;  // for the user: what was wrong with the files, or why nothing is to be added
    DownloaderObjects new_objects;
    std::vector<URLClassPtr> duplicate_url_classes;  // they may still get one of the new parsers
    std::vector<PageParserPtr> duplicate_parsers;    // the new URL classes may need them
    int64_t num_duplicates = 0;
};

// Reads the files and drops what the client already has. A file that is no such PNG ends the import, which then has
// only messages. It waits for the disk.
DownloaderImport PrepareDownloaderImport(const std::vector<std::filesystem::path>& paths, NetworkEngine& engine);

// Adds and links the new objects, and returns the message that says so.
std::string CommitDownloaderImport(const DownloaderImport& import, NetworkEngine& engine);

}  // namespace tarvel::client
