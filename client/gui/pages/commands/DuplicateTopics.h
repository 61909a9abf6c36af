#pragma once

#include "client/media/results/MediaResult.h"
#include "foundation/base/Actions.h"

namespace tarvel::client::topic {

// The canvas key, the file that the duplicate filter shows, and the other file of the pair.
inline constexpr Topic<Bytes, MediaResultPtr, MediaResultPtr> canvas_new_duplicate_pair{"canvas_new_duplicate_pair"};
// The search status or the number of potential pairs has changed.
inline constexpr Topic<> refresh_dupe_page_numbers{"refresh_dupe_page_numbers"};

}  // namespace tarvel::client::topic
