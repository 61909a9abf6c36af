#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "client/core/tags/TagText.h"
#include "client/media/search/Predicate.h"

namespace tarvel::client {

// One row of a ListBox: a plain text (usually a tag) or a predicate. It is small and cheap to copy, because a list may
// hold a million. Predicates are equal whatever their counts.
class Term {
public:
    explicit Term(TagText text) : text_(std::move(text)) {}
    explicit Term(std::string_view text) : text_(text) {}
    explicit Term(std::shared_ptr<const Predicate> predicate) : predicate_(std::move(predicate)) {}
    explicit Term(Predicate predicate) : Term(std::make_shared<const Predicate>(std::move(predicate))) {}

    const Predicate* GetPredicate() const { return predicate_.get(); }  // null for a plain text
    std::string_view GetText() const { return text_.view(); }           // empty for a predicate
    bool HasType(PredicateType type) const { return predicate_ && predicate_->GetType() == type; }

    // The predicate, or the tag predicate of a plain text.
    Predicate ToPredicate() const { return predicate_ ? *predicate_ : Predicate(PREDICATE_TYPE_TAG, text_.str()); }

    friend bool operator==(const Term& a, const Term& b) {
        return a.predicate_ && b.predicate_ ? *a.predicate_ == *b.predicate_
                                            : a.predicate_ == b.predicate_ && a.text_ == b.text_;
    }

private:
    TagText text_;
    std::shared_ptr<const Predicate> predicate_;
};

using Terms = std::vector<Term>;

// The terms of any collection of texts or predicates, in its order.
template <class Collection>
Terms ToTerms(const Collection& items) {
    Terms terms;
    terms.reserve(items.size());
    for (const auto& item : items) terms.emplace_back(item);
    return terms;
}

}  // namespace tarvel::client

template <>
struct std::hash<tarvel::client::Term> {
    size_t operator()(const tarvel::client::Term& term) const {
        const tarvel::client::Predicate* predicate = term.GetPredicate();
        return predicate ? predicate->GetHashValue() : std::hash<std::string_view>()(term.GetText());
    }
};
