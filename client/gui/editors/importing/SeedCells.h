#pragma once

#include "client/gui/widgets/lists/ListCell.h"

class wxWindow;

// What the lists of seeds, importers and subscriptions share.
namespace tarvel::client {

struct FileSeedCacheStatus;

ListCell GetTimeCell(std::optional<int64_t> time);  // "5 minutes ago", or "unknown"
ListCell GetNoteCell(const std::string& note);      // its first line
ListCell GetFlagCell(bool flag);                    // "yes" or empty

// "6/10 - 1F", sorted by the fraction that is done, then the total, then the number done.
ListCell GetItemsCell(const FileSeedCacheStatus& status);
double GetFractionDone(const FileSeedCacheStatus& status);  // 0 for an empty queue

wxWindow* WithRoomForURLs(wxWindow* list);  // widens it, as far as the screen allows

}  // namespace tarvel::client
