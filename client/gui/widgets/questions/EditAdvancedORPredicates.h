#pragma once

#include <string_view>

#include "client/gui/widgets/windows/Panels.h"
#include "client/media/search/Predicate.h"

namespace tarvel::client {

class TextCtrl;

// Turns a typed boolean expression of tags into search predicates, with a live preview.
class EditAdvancedORPredicates : public ChoicePanel<Predicates> {
public:
    explicit EditAdvancedORPredicates(wxWindow* parent, std::string_view initial_string = {});

    Predicates GetValue() override;

private:
    Predicates ParseAndPreview();

    TextCtrl* input_;
    TextCtrl* preview_;
};

}  // namespace tarvel::client
