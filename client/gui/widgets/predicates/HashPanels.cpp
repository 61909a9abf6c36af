#include "client/gui/widgets/predicates/HashPanels.h"

#include <algorithm>

#include "client/gui/widgets/controls/Choices.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/predicates/PredicateRules.h"

namespace tarvel::client {

namespace {

// The prompt starts selected, so that pasting replaces it.
TextCtrl* MakeHashesBox(wxWindow* parent) {
    // A SHA-256 hash fits into a line, except with large text on a small screen.
    const int columns = std::min(66, wxGetClientDisplayRect().width * 2 / 5 / parent->GetCharWidth());
    auto* box =
        new SaneMultilineTextCtrl(parent, "enter hash (paste newline-separated for multiple hashes)", 0, {columns, 10});
    box->SelectAll();
    return box;
}

}  // namespace

PanelPredicateSystemHash::PanelPredicateSystemHash(wxWindow* parent, GUIContext&)
    : PanelPredicateSystem(parent, PREDICATE_TYPE_SYSTEM_HASH) {
    hashes_ = MakeHashesBox(this);
    hash_type_ = new BetterRadioBox<std::string>(
        this, {{"sha256", "sha256"}, {"md5", "md5"}, {"sha1", "sha1"}, {"sha512", "sha512"}}, wxVERTICAL);
    SetRow("system:hash=", {Grow(hashes_), hash_type_}, hashes_);
}

PredicateValue PanelPredicateSystemHash::GetInfo() const {
    const std::string hash_type = hash_type_->GetValue();
    return HashTest{ParseHashes(hashes_->GetText(), hash_type), hash_type};
}

PanelPredicateSystemSimilarTo::PanelPredicateSystemSimilarTo(wxWindow* parent, GUIContext& context)
    : PanelPredicateSystem(parent, PREDICATE_TYPE_SYSTEM_SIMILAR_TO) {
    hashes_ = MakeHashesBox(this);
    max_hamming_ = new SpinCtrl(this, 0, 256, GetDefaults(context).hamming_distance);
    SetRow("system:similar_to", {Grow(hashes_), MakeLabel("≈"), max_hamming_}, hashes_);
}

PredicateValue PanelPredicateSystemSimilarTo::GetInfo() const {
    return SimilarToTest{ParseHashes(hashes_->GetText(), "sha256"), max_hamming_->GetValue()};
}

void PanelPredicateSystemSimilarTo::WriteDefaults(Defaults& defaults) const {
    defaults.hamming_distance = max_hamming_->GetValue();
}

}  // namespace tarvel::client
