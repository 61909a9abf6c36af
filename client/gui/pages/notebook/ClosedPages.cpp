#include "client/gui/pages/notebook/ClosedPages.h"

#include <algorithm>

#include <wx/frame.h>

#include "client/core/Topics.h"
#include "client/core/jobs/PageKeys.h"
#include "client/gui/pages/notebook/DestroyLater.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "foundation/base/Clock.h"
#include "foundation/base/ReportErrors.h"
#include "foundation/runtime/threads/Publisher.h"

namespace tarvel::client {

ClosedPages::ClosedPages(wxWindow* window, GUIContext& context)
    : context_(context), holder_(new wxFrame(window, wxID_ANY, "closed pages")) {}

void ClosedPages::NotifyClosedPage(NotebookTab* tab, const Bytes& notebook_key, int index) {
    tab->GetWindow()->Reparent(holder_);
    entries_.push_back({tab, GetNow(), notebook_key, index});
    context_.page_keys().ClosePageKeys(tab->GetPageKeys());
    context_.publisher().pub(topic::notify_new_undo);
}

void ClosedPages::NotifyDeletedPage(NotebookTab* tab) {
    LogErrors([&] { tab->CleanBeforeDestroy(); });
    DestroyLater(tab->GetWindow());
}

std::optional<ClosedPages::Entry> ClosedPages::Take(const std::optional<Bytes>& page_key) {
    auto found = std::find_if(entries_.rbegin(), entries_.rend(),
                              [&](const Entry& entry) { return !page_key || entry.tab->GetPageKey() == *page_key; });
    if (found == entries_.rend()) return std::nullopt;
    Entry entry = *found;
    entries_.erase(std::next(found).base());
    context_.page_keys().UnclosePageKeys(entry.tab->GetPageKeys());
    context_.publisher().pub(topic::notify_page_unclosed);
    context_.publisher().pub(topic::notify_new_undo);
    return entry;
}

void ClosedPages::DeleteOldClosedPages() {
    auto is_recent = [](const Entry& entry) { return !TimeHasPassed(entry.close_time + SECONDS_KEPT); };
    DeleteOldest(std::ranges::find_if(entries_, is_recent) - entries_.begin());
}

void ClosedPages::DeleteAllClosedPages() {
    DeleteOldest(entries_.size());
}

void ClosedPages::DeleteOldest(size_t count) {
    if (count == 0) return;
    for (size_t i = 0; i < count; ++i) NotifyDeletedPage(entries_[i].tab);
    entries_.erase(entries_.begin(), entries_.begin() + count);
    context_.publisher().pub(topic::notify_new_undo);
}

}  // namespace tarvel::client
