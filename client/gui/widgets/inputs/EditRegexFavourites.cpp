#include "client/gui/widgets/inputs/EditRegexFavourites.h"

#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/lists/BetterListCtrlPanel.h"
#include "client/gui/widgets/questions/Questions.h"

namespace tarvel::client {

EditRegexFavourites::EditRegexFavourites(wxWindow* parent, const std::vector<RegexFavourite>& favourites)
    : EditPanel(parent) {
    auto* panel = new BetterListCtrlPanel(this);
    list_ = panel->MakeList<RegexFavourite>(list_layout::regex_favourites, [](const RegexFavourite& favourite) {
        return ListRow{favourite.first, favourite.second};
    });
    list_->UseSimpleDelete();
    list_->SetData(favourites);
    panel->AddButton("add", [this] { Add(); });
    panel->AddEditButton(
        [this] { list_->EditSelected([this](const RegexFavourite& favourite) { return Edit(favourite); }); });
    panel->AddDeleteButton();
    SetSizer(Column({Grow(panel)}));
}

void EditRegexFavourites::Add() {
    const auto regex = EnterText(this, "Enter regex.");
    if (!regex) return;
    const auto description = EnterText(this, "Enter description.");
    if (!description) return;
    if (list_->HasData({*regex, *description}))
        throw VetoException("That regex and description are already in the list!");
    list_->AddData({*regex, *description});
    list_->Sort();
}

std::optional<RegexFavourite> EditRegexFavourites::Edit(const RegexFavourite& favourite) {
    const auto regex = EnterText(this, "Update regex.", {.default_text = favourite.first});
    if (!regex) return std::nullopt;
    const auto description = EnterText(this, "Update description.", {.default_text = favourite.second});
    return description ? RegexFavourite(*regex, *description) : favourite;
}

}  // namespace tarvel::client
