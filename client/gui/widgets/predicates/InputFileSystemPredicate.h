#pragma once

#include "client/gui/widgets/windows/Panels.h"
#include "client/media/search/Predicate.h"

namespace tarvel::client {

class GUIContext;

// Asks for the value of a system predicate: one row for each way of stating it, each with its own "OK" button. It is
// made for a DialogEdit with hidden buttons.
class InputFileSystemPredicate : public ChoicePanel<Predicates> {
public:
    static bool CanEdit(PredicateType predicate_type);

    InputFileSystemPredicate(wxWindow* parent, GUIContext& context, PredicateType predicate_type);

    Predicates GetValue() override { return predicates_; }
    void SubPanelOK(Predicates predicates);  // keeps them and closes the dialog

private:
    Predicates predicates_;
};

}  // namespace tarvel::client
