#include "client/gui/pages/commands/MergeOptionsDialogs.h"

#include <fmt/format.h>

#include "client/core/options/ClientOptions.h"
#include "client/gui/pages/commands/EditDuplicateActionOptionsPanel.h"
#include "client/gui/widgets/questions/Questions.h"
#include "client/gui/widgets/windows/Dialogs.h"
#include "client/gui/widgets/windows/GUIContext.h"

namespace tarvel::client {

namespace {

// Null when the user cancels.
std::shared_ptr<const DuplicateActionOptions> EditCopyOfDefault(wxWindow* parent, GUIContext& context,
                                                                DuplicateType type, bool for_custom_action) {
    const auto edited = EditInDialog<EditDuplicateActionOptionsPanel>(
        parent, "edit duplicate merge options", context, type, *context.options().GetDuplicateActionOptions(type),
        for_custom_action);
    return edited ? std::make_shared<const DuplicateActionOptions>(*edited) : nullptr;
}

}  // namespace

std::vector<DuplicateType> GetTypesWithMergeOptions(const ClientOptions& options) {
    std::vector<DuplicateType> types{DUPLICATE_BETTER, DUPLICATE_SAME_QUALITY};
    if (options.GetBoolean("advanced_mode")) types.push_back(DUPLICATE_ALTERNATE);
    return types;
}

void EditDefaultMergeOptions(wxWindow* parent, GUIContext& context, DuplicateType duplicate_type) {
    const auto edited = EditCopyOfDefault(parent, context, duplicate_type, /*for_custom_action=*/false);
    if (!edited) return;
    context.options().SetDuplicateActionOptions(duplicate_type, edited);
    context.SaveClientOptions();
}

MenuItems MakeMergeOptionsMenuItems(wxWindow* parent, GUIContext& context) {
    MenuItems items;
    for (const DuplicateType type : GetTypesWithMergeOptions(context.options())) {
        items.push_back(MenuItem::Normal(
            fmt::format("edit duplicate metadata merge options for '{}'{}", duplicate_type_string_lookup[type],
                        type == DUPLICATE_ALTERNATE ? " (advanced!)" : ""),
            "edit what content is merged when you filter files",
            [parent, &context, type] { EditDefaultMergeOptions(parent, context, type); }));
    }
    return items;
}

std::optional<CustomDuplicateAction> AskForCustomDuplicateAction(wxWindow* parent, GUIContext& context,
                                                                 const std::vector<DuplicateType>& types) {
    LabelledValues<DuplicateType> choices;
    for (const DuplicateType type : types) choices.emplace_back(duplicate_type_string_lookup[type], type);
    const wxWeakRef<wxWindow> alive(parent);
    const auto type = SelectFromList(parent, "select duplicate type", choices, {.sort = false});
    if (!type || !alive) return std::nullopt;

    const auto options = Contains(GetTypesWithMergeOptions(context.options()), *type)
                             ? EditCopyOfDefault(parent, context, *type, /*for_custom_action=*/true)
                             : std::make_shared<const DuplicateActionOptions>();
    if (!options) return std::nullopt;
    return CustomDuplicateAction{*type, options};
}

}  // namespace tarvel::client
