#include "client/gui/editors/strings/StringMatchToStringMatchDictControl.h"

#include <fmt/format.h>

#include "client/gui/editors/strings/EditStringMatchPanel.h"
#include "client/gui/widgets/windows/DesktopDialogs.h"
#include "client/gui/widgets/windows/Dialogs.h"

namespace tarvel::client {

StringMatchToStringMatchDictControl::StringMatchToStringMatchDictControl(wxWindow* parent,
                                                                         const std::vector<Entry>& initial,
                                                                         int min_height, std::string key_name)
    : BetterListCtrlPanel(parent), key_name_(std::move(key_name)) {
    list_ = MakeList<EntryPtr>(
        {"key_to_string_match", min_height, 36, {{{key_name_, 20}, {"matching", STRETCH}}}},
        [](const EntryPtr& entry) { return ListRow{entry->first.ToString(), entry->second.ToString()}; });
    list_->UseSimpleDelete();
    for (const Entry& entry : initial) list_->AddData(std::make_shared<Entry>(entry));
    list_->Sort();

    AddButton("add", [this] {
        if (const EntryPtr entry = EditEntry({StringMatch::Fixed(""), {}})) {
            list_->AddData(entry);
            list_->Sort();
        }
    });
    AddEditButton([this] { list_->EditSelected([this](const EntryPtr& entry) { return EditEntry(*entry); }); });
    AddDeleteButton();
}

StringMatchToStringMatchDictControl::EntryPtr StringMatchToStringMatchDictControl::EditEntry(const Entry& entry) {
    auto key = EditInDialog<EditStringMatchPanel>(this, fmt::format("edit {}", key_name_), entry.first);
    if (!key) return nullptr;
    if (*key == StringMatch::Fixed("")) {
        ShowMessageBox(this, fmt::format("Please enter a {}!", key_name_));
        return nullptr;
    }
    auto value = EditInDialog<EditStringMatchPanel>(this, "edit match", entry.second);
    if (!value) return nullptr;
    return std::make_shared<Entry>(std::move(*key), std::move(*value));
}

std::vector<StringMatchToStringMatchDictControl::Entry> StringMatchToStringMatchDictControl::GetValue() const {
    std::vector<Entry> entries;
    for (const EntryPtr& entry : list_->GetData()) entries.push_back(*entry);
    return entries;
}

}  // namespace tarvel::client
