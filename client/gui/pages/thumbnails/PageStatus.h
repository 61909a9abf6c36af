#pragma once

#include <string>
#include <vector>

#include "client/media/lists/Media.h"

// The texts in which a page's status bar and menu describe its entries.

namespace tarvel::client {

// "12 images - 3 selected, all in inbox, totalling 1.5MB"
std::string GetPrettyPageStatus(const std::vector<MediaPtr>& all, const std::vector<MediaPtr>& selected,
                                const KnownServices& services, const MediaListOptions& options);
std::string GetPrettyTotalSize(const std::vector<MediaPtr>& media);

}  // namespace tarvel::client
