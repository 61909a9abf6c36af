#include "client/gui/editors/importing/GUGKeyAndNameSelector.h"

#include <fmt/format.h>

#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/gui/widgets/questions/Questions.h"

namespace tarvel::client {

namespace {

using GUGs = std::vector<GUGPtr>;

// Offers the generators, followed by one entry for each further list that is not empty. Returns null on cancel.
GUGPtr SelectGUG(wxWindow* parent, const GUGs& gugs, const GUGPtr& current, LabelledValues<GUGs> further_lists = {}) {
    std::erase_if(further_lists, [](const auto& list) { return list.second.empty(); });
    std::vector<std::string> labels;
    std::optional<size_t> selected;
    for (const GUGPtr& gug : gugs) {
        if (gug == current) selected = labels.size();
        labels.push_back(gug->GetName());
    }
    for (const auto& list : further_lists) labels.push_back(list.first);

    const auto index = SelectIndexFromList(parent, "select gallery", labels, selected, false);
    if (!index) return nullptr;
    return *index < gugs.size() ? gugs[*index] : SelectGUG(parent, further_lists[*index - gugs.size()].second, current);
}

}  // namespace

GUGKeyAndNameSelector::GUGKeyAndNameSelector(wxWindow* parent, GUIContext& context, GUGKeyAndName key_and_name,
                                             UpdateCallback on_update)
    : BetterButton(parent, "", [this] { Edit(); }),
      context_(context),
      value_(std::move(key_and_name)),
      on_update_(std::move(on_update)) {
    if (GUGPtr gug = context.domain_manager().GetGUG(value_)) value_ = gug->GetGUGKeyAndName();
    UpdateLabel();
}

void GUGKeyAndNameSelector::SetValue(GUGKeyAndName key_and_name) {
    value_ = std::move(key_and_name);
    UpdateLabel();
    if (on_update_) on_update_(value_);
}

void GUGKeyAndNameSelector::Edit() {
    const NetworkDomainManager& domains = context_.domain_manager();
    const std::set<Bytes> keys_to_display = domains.GetGUGKeysToDisplay();
    GUGs gugs = domains.GetGUGs();
    std::ranges::sort(gugs, {}, [](const GUGPtr& gug) { return gug->GetName(); });

    GUGs displayed, others, non_functional;
    for (const GUGPtr& gug : gugs) {
        if (!gug->IsFunctional(domains)) {
            non_functional.push_back(gug);
        } else {
            (keys_to_display.contains(gug->GetGUGKey()) ? displayed : others).push_back(gug);
        }
    }
    const GUGPtr chosen = SelectGUG(this, displayed, FindGUG(gugs, value_),
                                    {{"--other galleries", others}, {"--non-functional galleries", non_functional}});
    if (chosen) SetValue(chosen->GetGUGKeyAndName());
}

void GUGKeyAndNameSelector::UpdateLabel() {
    SetText(fmt::format("{}{}", context_.domain_manager().GetGUG(value_) ? "" : "not found: ", value_.second));
}

}  // namespace tarvel::client
