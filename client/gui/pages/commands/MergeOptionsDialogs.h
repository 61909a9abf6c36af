#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "client/gui/widgets/controls/MenuButtons.h"
#include "foundation/base/model/Enumerations.h"

// The ways into EditDuplicateActionOptionsPanel that the duplicates page, the duplicate filter and the thumbnail grid
// share. GUI thread only.

namespace tarvel::client {

class ClientOptions;
class GUIContext;
struct DuplicateActionOptions;

// The relationships whose default merge options apply: better, same quality, and in advanced mode alternates.
std::vector<DuplicateType> GetTypesWithMergeOptions(const ClientOptions& options);

void EditDefaultMergeOptions(wxWindow* parent, GUIContext& context, DuplicateType duplicate_type);
// An item that calls EditDefaultMergeOptions for each of GetTypesWithMergeOptions.
MenuItems MakeMergeOptionsMenuItems(wxWindow* parent, GUIContext& context);

struct CustomDuplicateAction {
    DuplicateType type;
    std::shared_ptr<const DuplicateActionOptions> options;  // never null
};

// Lets the user pick one of the types, and edit a copy of its default merge options if they apply.
std::optional<CustomDuplicateAction> AskForCustomDuplicateAction(wxWindow* parent, GUIContext& context,
                                                                 const std::vector<DuplicateType>& types);

}  // namespace tarvel::client
