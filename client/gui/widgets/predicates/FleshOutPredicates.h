#pragma once

#include "client/media/search/Predicate.h"

class wxWindow;

namespace tarvel::client {

class GUIContext;

// Makes entries of an autocomplete list fit for a search: drops counts and labels, turns "untagged" into a number of
// tags, and asks in a modal dialog for the value of each system predicate that lacks one. A cancelled dialog adds
// nothing. GUI thread only; the caller's window may be gone afterwards.
Predicates FleshOutPredicates(wxWindow* parent, GUIContext& context, const Predicates& predicates);

}  // namespace tarvel::client
