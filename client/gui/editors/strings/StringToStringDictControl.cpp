#include "client/gui/editors/strings/StringToStringDictControl.h"

#include <fmt/format.h>

#include "client/gui/widgets/questions/Questions.h"
#include "client/gui/widgets/windows/DesktopDialogs.h"
#include "client/gui/widgets/windows/Dialogs.h"

namespace tarvel::client {

StringToStringDictControl::StringToStringDictControl(wxWindow* parent, TextMap initial, StringDictOptions options)
    : BetterListCtrlPanel(parent), initial_(std::move(initial)), options_(std::move(options)) {
    list_ = MakeList<TextMap::Entry, &TextMap::Entry::first>(
        {"key_to_value", options_.min_height, 36, {{{options_.key_name, 20}, {options_.value_name, STRETCH}}}},
        [](const TextMap::Entry& entry) { return ListRow{entry.first, entry.second}; });
    list_->SetData(initial_);

    if (options_.allow_add_delete) {
        list_->UseSimpleDelete();
        AddButton("add", [this] {
            if (const auto entry = AskForEntry(std::nullopt)) {
                list_->AddData(*entry);
                list_->Sort();
            }
        });
    }
    AddEditButton([this] { list_->EditSelected([this](const TextMap::Entry& entry) { return AskForEntry(entry); }); });
    if (options_.allow_add_delete) AddDeleteButton();
}

std::optional<TextMap::Entry> StringToStringDictControl::AskForEntry(const std::optional<TextMap::Entry>& entry) {
    const char* verb = entry ? "edit" : "enter";
    auto [key, value] = entry.value_or(TextMap::Entry());

    if (!entry || options_.edit_keys) {
        const auto entered = EnterText(this, fmt::format("{} the {}", verb, options_.key_name), {.default_text = key});
        if (!entered) return std::nullopt;
        if (*entered != key && list_->HasData({*entered, ""})) {
            ShowMessageBox(this, fmt::format("That {} already exists!", options_.key_name));
            return std::nullopt;
        }
        key = *entered;
    }
    const auto entered = EnterText(this, fmt::format("{} the {}", verb, options_.value_name),
                                   {.default_text = value, .allow_blank = true});
    if (!entered) return std::nullopt;
    return TextMap::Entry(key, *entered);
}

TextMap StringToStringDictControl::GetValue() const {
    TextMap map;
    for (const TextMap::Entry& entry : initial_) {
        if (list_->HasData(entry)) map.Set(entry.first, "");
    }
    for (auto& [key, value] : list_->GetData()) map.Set(std::move(key), std::move(value));
    return map;
}

StringToStringDictButton::StringToStringDictButton(wxWindow* parent, std::string_view label)
    : BetterButton(parent, label, [this] { Edit(); }) {}

void StringToStringDictButton::Edit() {
    DialogEdit dialog(this, "edit string dictionary");
    auto* panel = new EditSingleCtrlPanel<TextMap>(&dialog);
    panel->SetControl(new StringToStringDictControl(panel, value_));
    if (auto edited = dialog.Edit(panel)) value_ = std::move(*edited);
}

}  // namespace tarvel::client
