#pragma once

#include <vector>

#include "client/gui/pages/viewer/CanvasWithHovers.h"
#include "client/gui/pages/viewer/ImagePrefetcher.h"
#include "client/media/lists/MediaList.h"

namespace tarvel::client {

// The list of files for a new viewer. One that is made from the list of a page is made more quickly.
MediaList MakeViewerList(GUIContext& context, const std::vector<MediaResultPtr>& files);

// A viewer that pages through its own copy of a page's files. The page's grid has no focus while it is open, and
// afterwards focuses the file that was viewed last. It closes when its list becomes empty.
class CanvasMediaList : public CanvasWithHovers {
public:
    void SetMedia(const MediaPtr& media) override;  // an entry of its list
    void CleanBeforeDestroy() override;
    std::string GetIndexString() const override;
    ScreenImage GetPrefetchedImage(const Hash& hash) const override { return prefetcher_.Find(hash); }

    // Adds those that a viewer may show.
    void AddMediaResults(const Bytes& page_key, const std::vector<MediaResultPtr>& media_results);

protected:
    // Shows the file with `first_hash`, or else the first one, after the current event.
    CanvasMediaList(wxWindow* parent, GUIContext& context, Bytes page_key, const MediaList& files,
                    const std::optional<Hash>& first_hash = {});

    void ShowFirst() { SetMedia(list_.GetFirst()); }
    void ShowLast() { SetMedia(list_.GetLast()); }
    void ShowNext() { SetMedia(list_.GetNext(entry_.get())); }
    void ShowPrevious() { SetMedia(list_.GetPrevious(entry_.get())); }
    void Remove();  // the current file, from this list and from the page
    // Applies a change. If it took the current file out of the list, the next one that is left is shown.
    void ChangeList(const std::function<void()>& change);
    virtual MediaPtr GetMediaAfterLast() const { return list_.GetFirst(); }

    const Bytes page_key_;
    MediaList list_;
    MediaPtr entry_;  // the place in the list, even when that file cannot be shown

private:
    void PrefetchNeighbours() override;

    ImagePrefetcher prefetcher_;
};

// A viewer in which the user moves freely.
class CanvasMediaListNavigable : public CanvasMediaList {
protected:
    CanvasMediaListNavigable(wxWindow* parent, GUIContext& context, Bytes page_key, const MediaList& files,
                             const std::optional<Hash>& first_hash);
};

}  // namespace tarvel::client
