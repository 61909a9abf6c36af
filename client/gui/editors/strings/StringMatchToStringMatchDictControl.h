#pragma once

#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "client/downloader/parsing/StringMatch.h"
#include "client/gui/widgets/lists/BetterListCtrlPanel.h"

namespace tarvel::client {

// A list in which the user edits pairs of string matches, such as one for a cookie's name and one for its value. Equal
// key matches are allowed. GUI thread only.
class StringMatchToStringMatchDictControl : public BetterListCtrlPanel {
public:
    using Entry = std::pair<StringMatch, StringMatch>;

    StringMatchToStringMatchDictControl(wxWindow* parent, const std::vector<Entry>& initial, int min_height = 10,
                                        std::string key_name = "key");

    std::vector<Entry> GetValue() const;

private:
    using EntryPtr = std::shared_ptr<const Entry>;

    EntryPtr EditEntry(const Entry& entry);  // null on cancel

    const std::string key_name_;
    BetterListCtrl<EntryPtr>* list_;
};

}  // namespace tarvel::client
