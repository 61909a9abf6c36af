#include "client/gui/widgets/dialogs/DialogManageRatings.h"

#include <fmt/format.h>

#include "client/core/options/LegacyOptions.h"
#include "client/core/services/ServicesManager.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/inputs/RatingControls.h"
#include "client/gui/widgets/inputs/RatingDrawing.h"
#include "client/gui/widgets/questions/ContentCommands.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "client/gui/widgets/windows/Geometry.h"
#include "foundation/base/text/HumanTexts.h"

namespace tarvel::client {

namespace {

Hashes GetAllHashes(const std::vector<MediaSingletonPtr>& files) {
    Hashes hashes;
    for (const MediaSingletonPtr& file : files) hashes.insert(file->GetHash());
    return hashes;
}

std::string MakeTitle(const std::vector<MediaPtr>& media) {
    return fmt::format("manage ratings for {}", ToHumanCount(std::ssize(GetAllHashes(FlattenMedia(media))), "file"));
}

}  // namespace

DialogManageRatings::DialogManageRatings(wxWindow* parent, GUIContext& context, const std::vector<MediaPtr>& media)
    : Dialog(parent, MakeTitle(media)),
      context_(context),
      files_(FlattenMedia(media)),
      shortcuts_(this, {"media"}, [this](const ApplicationCommand& command) {
          if (command != ApplicationCommand("manage_file_ratings")) return false;
          DoOK();
          return true;
      }) {
    std::vector<GridRow> rows;
    const auto add_row = [&](const KnownService& service, wxWindow* control) {
        rows.push_back({fmt::format("{}: ", service.name), Row({control})});
    };
    for (const KnownService& service : context.services().GetKnownServices({LOCAL_RATING_LIKE})) {
        const LikeRow row{new RatingLikeDialog(this, context, service.key), GetLikeStateFromMedia(media, service.key)};
        row.control->SetRatingState(row.original);
        like_rows_.push_back(row);
        add_row(service, row.control);
    }
    for (const KnownService& service : context.services().GetKnownServices({LOCAL_RATING_NUMERICAL})) {
        const NumericalRow row{new RatingNumericalDialog(this, context, service.key),
                               GetNumericalStateFromMedia(media, service.key)};
        const auto& [state, rating] = row.original;
        state == RATING_STATE_SET ? row.control->SetRating(*rating) : row.control->SetRatingState(state);
        numerical_rows_.push_back(row);
        add_row(service, row.control);
    }

    wxButton* apply = NewDialogButton(this, wxID_OK, "apply");
    apply->SetDefault();
    SetContent(Column({Grow(WrapInGrid(this, rows, true)), Gap(),
                       ButtonRow({apply, NewDialogButton(this, wxID_CANCEL, "cancel")})}),
               {ConvertTextToPixelWidth(this, 36), -1});
    SetFocusLater(apply);

    if (const auto [remember, stored] = context.legacy_options().Load()->rating_dialog_position; remember && stored) {
        const wxPoint position = GetSafePosition({stored->first, stored->second});
        if (position != wxDefaultPosition) Move(position);
    }
}

bool DialogManageRatings::ReadyToClose(int value) {
    if (value == wxID_OK) {
        if (!WriteRatings()) return false;
        SavePosition();
    }
    return true;
}

bool DialogManageRatings::WriteRatings() {
    const Hashes hashes = GetAllHashes(files_);
    ServiceKeysToContentUpdates updates;
    const auto add = [&](const RatingControl& control, std::optional<double> rating) {
        updates[control.GetServiceKey()] = {{CONTENT_TYPE_RATINGS, CONTENT_UPDATE_ADD, RatingRow{rating, hashes}}};
    };
    for (const auto& [control, original] : like_rows_) {
        const RatingState state = control->GetRatingState();
        if (state == original) continue;
        add(*control,
            state == RATING_STATE_NULL ? std::nullopt : std::optional(state == RATING_STATE_LIKE ? 1.0 : 0.0));
    }
    for (const auto& [control, original] : numerical_rows_) {
        const RatingState state = control->GetRatingState();
        const std::optional<double> rating = state == RATING_STATE_SET ? control->GetRating() : std::nullopt;
        if (std::pair(state, rating) != original) add(*control, rating);
    }
    if (updates.empty()) return true;
    if (!ConfirmRatings(this, files_, updates)) return false;
    context_.WriteContentUpdates(updates);
    return true;
}

void DialogManageRatings::SavePosition() {
    auto legacy = std::make_shared<LegacyOptions>(*context_.legacy_options().Load());
    auto& [remember, stored] = legacy->rating_dialog_position;
    const std::pair position(GetPosition().x, GetPosition().y);
    if (!remember || stored == position) return;
    stored = position;
    context_.legacy_options().Store(std::move(legacy));
    context_.SaveOptions();
}

}  // namespace tarvel::client
