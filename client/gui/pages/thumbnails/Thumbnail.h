#pragma once

#include "client/media/lists/Media.h"

// The tiles of a thumbnail grid are the media objects of its list. GUI thread only.

namespace tarvel::client {

class Selectable {
public:
    bool IsSelected() const { return selected_; }
    void Select() { selected_ = true; }
    void Deselect() { selected_ = false; }

private:
    bool selected_ = false;
};

class ThumbnailMediaSingleton : public MediaSingleton, public Selectable {
public:
    using MediaSingleton::MediaSingleton;
};

class ThumbnailMediaCollection : public MediaCollection, public Selectable {
public:
    using MediaCollection::MediaCollection;
};

}  // namespace tarvel::client
