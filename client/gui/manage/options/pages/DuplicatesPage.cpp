#include "client/gui/manage/options/pages/Pages.h"

namespace tarvel::client {

void FillDuplicatesPage(OptionGroup page) {
    OptionGroup box = page.Box("duplicate filter comparison score weights");
    box.Note(
        "When processing potential duplicate pairs in the duplicate filter, the client tries to present the 'best' "
        "file "
        "first. It judges the two files on a variety of potential differences, each with a score. The file with the "
        "greatest total score is presented first. Here you can tinker with these scores.",
        640);
    const auto score = [&box](IntegerOption option) { return box.Spin(option, 0, 100); };
    box.Rows({
        {"Score for jpeg with non-trivially higher jpeg quality:",
         score("duplicate_comparison_score_higher_jpeg_quality")},
        {"Score for jpeg with significantly higher jpeg quality:",
         score("duplicate_comparison_score_much_higher_jpeg_quality")},
        {"Score for file with non-trivially higher filesize:", score("duplicate_comparison_score_higher_filesize")},
        {"Score for file with significantly higher filesize:",
         score("duplicate_comparison_score_much_higher_filesize")},
        {"Score for file with higher resolution (as num pixels):",
         score("duplicate_comparison_score_higher_resolution")},
        {"Score for file with significantly higher resolution (as num pixels):",
         score("duplicate_comparison_score_much_higher_resolution")},
        {"Score for file with more tags:", score("duplicate_comparison_score_more_tags")},
        {"Score for file with non-trivially earlier import time:", score("duplicate_comparison_score_older")},
    });
}

}  // namespace tarvel::client
