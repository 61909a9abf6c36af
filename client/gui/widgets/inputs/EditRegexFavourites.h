#pragma once

#include <string>
#include <utility>
#include <vector>

#include "client/gui/widgets/lists/BetterListCtrl.h"
#include "client/gui/widgets/windows/Panels.h"

namespace tarvel::client {

using RegexFavourite = std::pair<std::string, std::string>;  // a pattern and its description

class EditRegexFavourites : public EditPanel<std::vector<RegexFavourite>> {
public:
    EditRegexFavourites(wxWindow* parent, const std::vector<RegexFavourite>& favourites);

    std::vector<RegexFavourite> GetValue() override { return list_->GetData(); }

private:
    void Add();
    std::optional<RegexFavourite> Edit(const RegexFavourite& favourite);

    BetterListCtrl<RegexFavourite>* list_;
};

}  // namespace tarvel::client
