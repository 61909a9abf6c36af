#pragma once

#include <string>
#include <utility>

#include "client/media/LocalBooruCache.h"

namespace tarvel::client {

// The web pages of the local booru, as HTML.

std::string MakeGalleryPage(const Bytes& share_key, const LocalBooruCache::Share& share,
                            std::pair<int, int> thumbnail_size);
std::string MakeFilePage(const Bytes& share_key, const LocalBooruCache::Share& share, const MediaResult& file);

}  // namespace tarvel::client
