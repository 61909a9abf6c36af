#pragma once

namespace tarvel::client {

// What the user may do with a gallery log.
struct GalleryLogAccess {
    bool read_only = false;                // URLs cannot be retried or imported
    bool can_generate_more_pages = false;  // a retried or imported URL may continue the search
};

}  // namespace tarvel::client
