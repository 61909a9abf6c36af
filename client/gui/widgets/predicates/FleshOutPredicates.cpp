#include "client/gui/widgets/predicates/FleshOutPredicates.h"

#include "client/gui/widgets/predicates/InputFileSystemPredicate.h"
#include "client/gui/widgets/toolkit/WindowHelpers.h"
#include "client/gui/widgets/windows/Dialogs.h"

namespace tarvel::client {

Predicates FleshOutPredicates(wxWindow* parent, GUIContext& context, const Predicates& predicates) {
    const auto parent_token = GetWindowToken(parent);
    Predicates result;
    for (const Predicate& predicate : predicates) {
        const PredicateType type = predicate.GetType();
        if (!predicate.HasValue() && InputFileSystemPredicate::CanEdit(type)) {
            if (parent_token.expired()) return {};
            DialogEdit dialog(parent, "input predicate", "regular_dialog", true);
            if (const auto entered = dialog.Edit(new InputFileSystemPredicate(&dialog, context, type))) {
                result.insert(result.end(), entered->begin(), entered->end());
            }
        } else if (type == PREDICATE_TYPE_SYSTEM_UNTAGGED) {
            result.emplace_back(PREDICATE_TYPE_SYSTEM_NUM_TAGS, NumberTest{Comparison::EQUAL, 0});
        } else if (type != PREDICATE_TYPE_LABEL) {
            result.push_back(predicate.GetCountlessCopy());
        }
    }
    return result;
}

}  // namespace tarvel::client
