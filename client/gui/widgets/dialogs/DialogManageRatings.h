#pragma once

#include <optional>
#include <vector>

#include "client/core/display/Ratings.h"
#include "client/gui/widgets/windows/Dialogs.h"
#include "client/gui/widgets/windows/ShortcutsHandler.h"
#include "client/media/lists/Media.h"

namespace tarvel::client {

class GUIContext;
class RatingLikeDialog;
class RatingNumericalDialog;

// Sets the local ratings of some files. "apply" writes only those that the user has changed.
//
//     DialogManageRatings(this, context_, media).ShowModal();
class DialogManageRatings : public Dialog {
public:
    DialogManageRatings(wxWindow* parent, GUIContext& context, const std::vector<MediaPtr>& media);

private:
    struct LikeRow {
        RatingLikeDialog* control;
        RatingState original;
    };
    struct NumericalRow {
        RatingNumericalDialog* control;
        std::pair<RatingState, std::optional<double>> original;
    };

    bool ReadyToClose(int value) override;
    bool WriteRatings();  // false if the user would rather keep the old ones
    void SavePosition();

    GUIContext& context_;
    const std::vector<MediaSingletonPtr> files_;
    std::vector<LikeRow> like_rows_;
    std::vector<NumericalRow> numerical_rows_;
    ShortcutsHandler shortcuts_;
};

}  // namespace tarvel::client
