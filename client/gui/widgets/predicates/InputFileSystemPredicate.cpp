#include "client/gui/widgets/predicates/InputFileSystemPredicate.h"

#include <map>

#include <wx/statline.h>

#include "client/core/services/ServicesManager.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/predicates/AgePanels.h"
#include "client/gui/widgets/predicates/ChoicePanels.h"
#include "client/gui/widgets/predicates/HashPanels.h"
#include "client/gui/widgets/predicates/KnownURLsPanels.h"
#include "client/gui/widgets/predicates/NumberPanels.h"
#include "client/gui/widgets/predicates/PanelPredicateSystemRating.h"
#include "client/gui/widgets/predicates/ViewingStatsPanels.h"
#include "client/gui/widgets/windows/GUIContext.h"

namespace tarvel::client {

namespace {

using MakePanel = PanelPredicateSystem* (*)(wxWindow*, GUIContext&);

template <class... Panel>
std::vector<MakePanel> Rows() {
    return {
        [](wxWindow* parent, GUIContext& context) -> PanelPredicateSystem* { return new Panel(parent, context); }...};
}

const std::map<PredicateType, std::vector<MakePanel>>& GetRowsByType() {
    static const std::map<PredicateType, std::vector<MakePanel>> rows = {
        {PREDICATE_TYPE_SYSTEM_AGE, Rows<PanelPredicateSystemAgeDelta, PanelPredicateSystemAgeDate>()},
        {PREDICATE_TYPE_SYSTEM_DIMENSIONS, Rows<PanelPredicateSystemHeight, PanelPredicateSystemWidth,
                                                PanelPredicateSystemRatio, PanelPredicateSystemNumPixels>()},
        {PREDICATE_TYPE_SYSTEM_DURATION, Rows<PanelPredicateSystemDuration>()},
        {PREDICATE_TYPE_SYSTEM_FILE_SERVICE, Rows<PanelPredicateSystemFileService>()},
        {PREDICATE_TYPE_SYSTEM_KNOWN_URLS,
         Rows<PanelPredicateSystemKnownURLsExactURL, PanelPredicateSystemKnownURLsDomain,
              PanelPredicateSystemKnownURLsRegex, PanelPredicateSystemKnownURLsURLClass>()},
        {PREDICATE_TYPE_SYSTEM_HAS_AUDIO, Rows<PanelPredicateSystemHasAudio>()},
        {PREDICATE_TYPE_SYSTEM_HASH, Rows<PanelPredicateSystemHash>()},
        {PREDICATE_TYPE_SYSTEM_LIMIT, Rows<PanelPredicateSystemLimit>()},
        {PREDICATE_TYPE_SYSTEM_MIME, Rows<PanelPredicateSystemMime>()},
        {PREDICATE_TYPE_SYSTEM_NUM_TAGS, Rows<PanelPredicateSystemNumTags>()},
        {PREDICATE_TYPE_SYSTEM_NUM_WORDS, Rows<PanelPredicateSystemNumWords>()},
        {PREDICATE_TYPE_SYSTEM_RATING, Rows<PanelPredicateSystemRating>()},
        {PREDICATE_TYPE_SYSTEM_SIMILAR_TO, Rows<PanelPredicateSystemSimilarTo>()},
        {PREDICATE_TYPE_SYSTEM_SIZE, Rows<PanelPredicateSystemSize>()},
        {PREDICATE_TYPE_SYSTEM_TAG_AS_NUMBER, Rows<PanelPredicateSystemTagAsNumber>()},
        {PREDICATE_TYPE_SYSTEM_FILE_RELATIONSHIPS,
         Rows<PanelPredicateSystemDuplicateRelationships, PanelPredicateSystemDuplicateKing>()},
        {PREDICATE_TYPE_SYSTEM_FILE_VIEWING_STATS,
         Rows<PanelPredicateSystemFileViewingStatsViews, PanelPredicateSystemFileViewingStatsViewtime>()},
    };
    return rows;
}

// A value panel and its button. Enter anywhere in the row presses the button.
class PredicateRow : public wxPanel {
public:
    PredicateRow(InputFileSystemPredicate* parent, GUIContext& context, MakePanel make_panel)
        : wxPanel(parent), panel_(make_panel(this, context)) {
        auto choose = [this, parent] { RunUnlessVetoed(this, [&] { parent->SubPanelOK(panel_->GetPredicates()); }); };
        SetSizer(Row({Grow(panel_), Gap(), WithColour(new BetterButton(this, "OK", choose), COLOUR_GREEN)}));
        Bind(wxEVT_CHAR_HOOK, [choose](wxKeyEvent& event) {
            if (event.GetKeyCode() == WXK_RETURN || event.GetKeyCode() == WXK_NUMPAD_ENTER) {
                choose();
            } else {
                event.Skip();
            }
        });
    }

    wxWindow* GetFocusControl() const { return panel_->GetFocusControl(); }

private:
    PanelPredicateSystem* const panel_;
};

}  // namespace

bool InputFileSystemPredicate::CanEdit(PredicateType predicate_type) {
    return GetRowsByType().contains(predicate_type);
}

InputFileSystemPredicate::InputFileSystemPredicate(wxWindow* parent, GUIContext& context, PredicateType predicate_type)
    : ChoicePanel(parent) {
    BetterBoxSizer* column = Column();
    SetSizer(column);
    if (predicate_type == PREDICATE_TYPE_SYSTEM_RATING &&
        context.services().GetKnownServices({LOCAL_RATING_LIKE, LOCAL_RATING_NUMERICAL}).empty()) {
        AddToSizer(column, new BetterStaticText(this, "You have no local rating services."));
        return;
    }
    for (MakePanel make_panel : GetRowsByType().at(predicate_type)) {
        const bool first = column->IsEmpty();
        if (!first) AddToSizer(column, new wxStaticLine(this));
        auto* row = new PredicateRow(this, context, make_panel);
        AddToSizer(column, row);
        if (first) SetFocusLater(row->GetFocusControl());
    }
}

void InputFileSystemPredicate::SubPanelOK(Predicates predicates) {
    predicates_ = std::move(predicates);
    OKParent();
}

}  // namespace tarvel::client
