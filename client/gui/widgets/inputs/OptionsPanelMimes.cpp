#include "client/gui/widgets/inputs/OptionsPanelMimes.h"

#include <algorithm>

#include <wx/sizer.h>

#include "client/gui/widgets/controls/Inputs.h"

namespace tarvel::client {

OptionsPanelMimes::OptionsPanelMimes(wxWindow* parent, std::span<const Mime> selectable_mimes, int groups_in_row)
    : wxPanel(parent) {
    auto* grid = new wxFlexGridSizer(2 * groups_in_row, 8, 8);
    for (std::span<const Mime> group_mimes :
         std::initializer_list<std::span<const Mime>>{APPLICATIONS, AUDIO, IMAGES, VIDEO}) {
        Group& group = groups_.emplace_back(Group{new CheckBox(this, GetMimeGroupText(group_mimes)), {}});
        group.all->OnChange([this, index = groups_.size() - 1] {
            for (const auto& [mime, box] : groups_[index].members) box->SetValue(groups_[index].all->GetValue());
        });

        auto* column = new wxBoxSizer(wxVERTICAL);
        for (Mime mime : selectable_mimes) {
            if (std::ranges::find(group_mimes, mime) == group_mimes.end()) continue;
            auto* box = new CheckBox(this, mime_string_lookup[mime]);
            box->OnChange([this] { UpdateGroupBoxes(); });
            group.members.emplace_back(mime, box);
            column->Add(box);
        }
        grid->Add(group.all);
        grid->Add(column);
    }
    SetSizer(grid);
}

std::vector<Mime> OptionsPanelMimes::GetValue() const {
    std::vector<Mime> mimes;
    for (const Group& group : groups_) {
        for (const auto& [mime, box] : group.members) {
            if (box->GetValue()) mimes.push_back(mime);
        }
    }
    return mimes;
}

void OptionsPanelMimes::SetValue(std::span<const Mime> mimes) {
    for (const Group& group : groups_) {
        for (const auto& [mime, box] : group.members) box->SetValue(std::ranges::find(mimes, mime) != mimes.end());
    }
    UpdateGroupBoxes();
}

void OptionsPanelMimes::UpdateGroupBoxes() {
    for (const Group& group : groups_)
        group.all->SetValue(
            std::ranges::all_of(group.members, [](const auto& member) { return member.second->GetValue(); }));
}

}  // namespace tarvel::client
