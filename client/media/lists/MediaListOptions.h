#pragma once

#include <string>

#include "client/core/ClientConstants.h"
#include "client/core/options/MediaSort.h"
#include "foundation/base/model/Mimes.h"

namespace tarvel::client {

// What lists of files ask of the user's options, whenever they need it. These defaults do without a client.
class MediaListOptions {
public:
    virtual ~MediaListOptions() = default;

    virtual MediaSort GetFallbackSort() const { return MediaSort(SORT_FILES_BY_IMPORT_TIME); }
    virtual bool RemoveTrashedFiles() const { return false; }  // from view, as soon as they are trashed
    virtual MediaViewerAction GetMediaShowAction(Mime) const { return MEDIA_VIEWER_ACTION_SHOW_AS_NORMAL; }
    virtual std::string GetHasAudioLabel() const { return "\U0001F50A"; }
};

}  // namespace tarvel::client
