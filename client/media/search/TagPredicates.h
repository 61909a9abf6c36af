#pragma once

#include "client/media/search/Predicate.h"

// The user's rules between tags, applied to the terms of a search or an autocomplete list. Terms of other kinds stay.

namespace tarvel::client {

class TagCensorshipManager;
class TagParentsManager;
class TagSiblingsManager;

// Without the tags that the user does not want to see on the service.
Predicates FilterPredicates(const TagCensorshipManager& censorship, const ServiceKey& service_key,
                            Predicates predicates);

// Puts ideal siblings in the place of other names, with their counts added together. Other terms come first.
Predicates CollapsePredicates(const TagSiblingsManager& siblings, const ServiceKey& service_key,
                              const Predicates& predicates);

// Follows each tag by its parents.
Predicates ExpandPredicates(const TagParentsManager& parents, const ServiceKey& service_key,
                            const Predicates& predicates);

}  // namespace tarvel::client
