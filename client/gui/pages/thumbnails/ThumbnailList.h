#pragma once

#include <functional>
#include <set>
#include <string>
#include <vector>

#include "client/media/lists/MediaList.h"
#include "client/media/lists/PageTopics.h"

namespace tarvel::client {

// The media of a page with the user's selection and focus, and the rules that change them. It knows no window and tells
// its MediaPanel of changes. GUI thread only.
//
// A collection is one entry. The focused entry, the shift anchor and the next best entry are null or in the list.
class ThumbnailList : public MediaList {
public:
    class Observer {
    public:
        virtual void OnSelectionChanged(const std::vector<size_t>& changed_indices) = 0;
        virtual void OnFocusChanged() = 0;
        virtual void OnMediaRemoved() = 0;

    protected:
        ~Observer() = default;
    };
    using Test = std::function<bool(const Media&)>;

    ThumbnailList(const KnownServices& services, const MediaListOptions& options, ServiceKey file_service_key,
                  Observer& observer);

    // ---- the selection, in sorted order

    static bool IsSelected(const Media& entry);
    bool HasSelection() const { return num_selected_ > 0; }
    std::vector<MediaPtr> GetSelectedMedia() const;
    std::vector<MediaResultPtr> GetSelectedFiles(const MediaFilter& filter = {}) const;

    // A press of the mouse; null stands for empty space. A selected entry keeps the others selected, as a drag or a
    // menu of them all may follow.
    void HitMedia(const MediaPtr& entry, bool ctrl, bool shift);
    void SelectOnly(const MediaPtr& entry);
    void SelectAll();
    void SelectNone();
    void Select(const Test& test);  // exactly the entries that pass
    // An entry has a tag when it has that tag or one that the siblings replace by it.
    void SelectByTags(TagMatch match, const std::set<std::string>& tags, const TagSiblings& siblings);

    // ---- the focus

    const MediaPtr& GetFocusedMedia() const { return focused_; }
    MediaSingletonPtr GetFocusedFile() const;  // the focused entry's display media, or null
    void SetFocusedMedia(MediaPtr entry);
    // The entry that a move of the keyboard focus reaches, in a grid of this many columns. Null in an empty list.
    MediaPtr GetMoveTarget(int rows, int columns, int num_columns) const;

    // ---- changes of the list

    void Recollect(std::optional<MediaCollect> collect);  // Collect, after selecting nothing
    void Remove(const Test& test);                        // the entries that pass

protected:
    MediaSingletonPtr GenerateMediaSingleton(MediaResultPtr media_result) const override;
    std::shared_ptr<MediaCollection> GenerateMediaCollection(std::vector<MediaSingletonPtr> members) const override;
    void RemoveMediaDirectly(const std::set<MediaPtr>& media) override;

private:
    // Gives each entry of [begin, end) the state that the test returns.
    void DeselectSelect(size_t begin, size_t end, const Test& test);
    MediaPtr FindBackwards(const Media& start, const std::function<bool(const MediaPtr&)>& test) const;

    const KnownServices& services_;
    Observer& observer_;
    size_t num_selected_ = 0;  // entries
    MediaPtr focused_;
    MediaPtr shift_anchor_;
    MediaPtr next_best_;  // where the keyboard resumes after the focus was cleared
};

}  // namespace tarvel::client
