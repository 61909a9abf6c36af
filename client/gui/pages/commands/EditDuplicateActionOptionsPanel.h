#pragma once

#include <optional>
#include <string>
#include <vector>

#include "client/core/options/DuplicateActionOptions.h"
#include "client/gui/widgets/controls/Choices.h"
#include "client/gui/widgets/lists/BetterListCtrl.h"
#include "client/gui/widgets/windows/Panels.h"

namespace tarvel::client {

class CheckBox;
class GUIContext;

// Edits which tags, ratings, archive state and URLs are merged between two files of one duplicate relationship.
class EditDuplicateActionOptionsPanel : public EditPanel<DuplicateActionOptions> {
public:
    EditDuplicateActionOptionsPanel(wxWindow* parent, GUIContext& context, DuplicateType duplicate_type,
                                    DuplicateActionOptions options, bool for_custom_action = false);

    DuplicateActionOptions GetValue() override;

private:
    using TagAction = DuplicateActionOptions::TagAction;
    using RatingAction = DuplicateActionOptions::RatingAction;

    wxWindow* MakeTagBox();
    wxWindow* MakeRatingBox();
    std::string GetServiceName(const ServiceKey& service_key) const;

    // These return std::nullopt when the user cancels.
    template <class List>
    std::optional<ServiceKey> SelectUnlistedService(const List& list, const std::vector<ServiceType>& types);
    std::optional<ContentMergeAction> SelectAction(const ServiceKey& service_key);
    std::optional<TagAction> AskForTagAction(const ServiceKey& service_key, const TagFilter& filter);
    std::optional<RatingAction> AskForRatingAction(const ServiceKey& service_key);

    void AddTagAction();
    void AddRatingAction();

    GUIContext& context_;
    const DuplicateType duplicate_type_;
    BetterListCtrl<TagAction, &TagAction::service_key>* tag_actions_;
    BetterListCtrl<RatingAction, &RatingAction::service_key>* rating_actions_;
    CheckBox* sync_archive_;
    BetterChoice<std::optional<ContentMergeAction>>* sync_urls_action_;
};

}  // namespace tarvel::client
