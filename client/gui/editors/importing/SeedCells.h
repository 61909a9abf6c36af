#pragma once

#include "client/gui/widgets/lists/ListCell.h"

// Cells that the lists of seeds, importers and subscriptions share.
namespace tarvel::client {

struct FileSeedCacheStatus;

ListCell GetTimeCell(std::optional<int64_t> time);  // "5 minutes ago", or "unknown"
ListCell GetNoteCell(const std::string& note);      // its first line
ListCell GetFlagCell(bool flag);                    // "yes" or empty

// "6/10 - 1F", sorted by the fraction that is done, then the total, then the number done.
ListCell GetItemsCell(const FileSeedCacheStatus& status);
double GetFractionDone(const FileSeedCacheStatus& status);  // 0 for an empty queue

}  // namespace tarvel::client
