#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "client/gui/pages/notebook/NotebookTab.h"

class wxFrame;

namespace tarvel::client {

class GUIContext;

// The tabs that the user closed and may open again. They keep their windows, and their importers pause. Each change
// publishes notify_new_undo. GUI thread only.
class ClosedPages {
public:
    static constexpr int64_t SECONDS_KEPT = 3600;

    struct Entry {
        NotebookTab* tab;
        int64_t close_time;
        Bytes notebook_key;  // where it was
        int index;
    };

    // The closed windows outlive the notebook that closed them, but not this one.
    ClosedPages(wxWindow* window, GUIContext& context);

    const std::vector<Entry>& GetEntries() const { return entries_; }  // oldest first

    // Both take a tab that has been removed from its notebook.
    void NotifyClosedPage(NotebookTab* tab, const Bytes& notebook_key, int index);
    void NotifyDeletedPage(NotebookTab* tab);  // destroys it

    // Hands back the tab with this key, or else the most recent one, for a notebook to insert.
    std::optional<Entry> Take(const std::optional<Bytes>& page_key = std::nullopt);

    void DeleteOldClosedPages();
    void DeleteAllClosedPages();

private:
    void DeleteOldest(size_t count);

    GUIContext& context_;
    // The parent of the closed windows. It is a top-level window, which is never shown, because GTK would style them
    // anew whenever a dialog opens over theirs.
    wxFrame* const holder_;
    std::vector<Entry> entries_;
};

}  // namespace tarvel::client
