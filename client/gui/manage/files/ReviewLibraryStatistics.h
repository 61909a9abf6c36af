#pragma once

#include <map>

#include "client/gui/widgets/windows/Panels.h"
#include "client/gui/widgets/windows/WindowTasks.h"
#include "foundation/base/serialisation/Json.h"

namespace tarvel::client {

using LibraryStats = std::map<std::string, JsonValue>;  // what action::library_stats answers

// The line at the top of the statistics. Nullopt when the inbox is so full that a picture takes its place.
std::optional<std::string> GetLibraryGreeting(int64_t num_inbox, int64_t num_archive);

// The lines below it.
std::vector<std::string> DescribeLibrary(const LibraryStats& stats);

class ReviewLibraryStatistics : public ReviewPanel {
public:
    ReviewLibraryStatistics(wxWindow* parent, const LibraryStats& stats);
};

// Reads the statistics on a worker, then opens them in a frame. `tasks` are the parent's. GUI thread only.
void ShowLibraryStatistics(wxWindow* parent, GUIContext& context, WindowTasks& tasks);

}  // namespace tarvel::client
