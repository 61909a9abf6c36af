#include "client/gui/manage/options/pages/Pages.h"
#include "client/gui/widgets/predicates/AgePanels.h"
#include "client/gui/widgets/predicates/ChoicePanels.h"
#include "client/gui/widgets/predicates/HashPanels.h"
#include "client/gui/widgets/predicates/NumberPanels.h"

namespace tarvel::client {
namespace {

template <class... Panels>
void AddValuePanels(OptionGroup page) {
    const auto add = [&page](PanelPredicateSystem* panel) {
        page.Add({panel, FLAGS_NONE});
        page.OnCommit([panel](LegacyOptions& legacy) { panel->WriteDefaults(legacy.file_system_predicates); });
    };
    (add(new Panels(page.window(), page.context())), ...);
}

}  // namespace

void FillDefaultSystemPredicatesPage(OptionGroup page) {
    page.Add(page.Tick("always_show_system_everything", "show system:everything even if total files is over 10,000"));
    page.Add(page.Tick("filter_inbox_and_archive_predicates",
                       "hide inbox and archive system predicates if either has no files"));
    page.Add(Gap(20));
    AddValuePanels<PanelPredicateSystemAgeDelta, PanelPredicateSystemDuration, PanelPredicateSystemHeight,
                   PanelPredicateSystemLimit, PanelPredicateSystemMime, PanelPredicateSystemNumPixels,
                   PanelPredicateSystemNumTags, PanelPredicateSystemNumWords, PanelPredicateSystemRatio,
                   PanelPredicateSystemSimilarTo, PanelPredicateSystemSize, PanelPredicateSystemWidth>(page);
}

}  // namespace tarvel::client
