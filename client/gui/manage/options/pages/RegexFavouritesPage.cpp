#include <algorithm>

#include "client/gui/manage/options/pages/Pages.h"
#include "client/gui/widgets/inputs/EditRegexFavourites.h"

namespace tarvel::client {

void FillRegexFavouritesPage(OptionGroup page) {
    auto* editor = new EditRegexFavourites(page.window(), page.legacy().regex_favourites);
    page.Add(Grow(editor));
    // The list sorts its rows, which alone is no change.
    page.OnCommit([editor](LegacyOptions& legacy) {
        auto favourites = editor->GetValue();
        if (!std::ranges::is_permutation(favourites, legacy.regex_favourites))
            legacy.regex_favourites = std::move(favourites);
    });
}

}  // namespace tarvel::client
