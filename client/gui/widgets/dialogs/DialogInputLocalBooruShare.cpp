#include "client/gui/widgets/dialogs/DialogInputLocalBooruShare.h"

#include <fmt/format.h>

#include "client/core/ClientConstants.h"
#include "client/core/db_actions/StoredObjectActions.h"
#include "client/core/services/ServiceLocalServerService.h"
#include "client/core/services/ServicesManager.h"
#include "client/gui/widgets/controls/Choices.h"
#include "client/gui/widgets/controls/Kit.h"
#include "foundation/base/Clock.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Print.h"
#include "foundation/base/text/Text.h"
#include "foundation/runtime/database/TarvelDB.h"

namespace tarvel::client {

namespace {

constexpr int64_t MINUTE = 60;
constexpr int64_t HOUR = 60 * MINUTE;
constexpr int64_t DAY = 24 * HOUR;
constexpr const char* NOT_RUNNING = "The local booru is not currently running!";

}  // namespace

DialogInputLocalBooruShare::DialogInputLocalBooruShare(wxWindow* parent, GUIContext& context, Info info, bool new_share)
    : Dialog(parent, "configure local booru share"), context_(context), info_(std::move(info)) {
    auto* intro = new BetterStaticText(
        this, fmt::format("Sharing {}.\nTitle and text are optional.{}", ToHumanCount(std::ssize(info_.hashes), "file"),
                          new_share ? "\nThe link will not work until you ok this dialog." : ""));
    name_ = new TextCtrl(this, info_.name);
    name_->OnEnter([this] { DoOK(); });
    text_ = new SaneMultilineTextCtrl(this, info_.text, 0, {40, 6});

    expiry_number_ = new NoneableSpinCtrl(this, {.message = "expires in", .none_phrase = "no expiration"});
    expiry_unit_ = new BetterChoice<int64_t>(this, {{"minutes", MINUTE}, {"hours", HOUR}, {"days", DAY}});
    ShowTimeout();

    auto* copy_internal = new BetterButton(this, "copy internal share link", [this] { CopyInternalLink(); });
    copy_external_ = new BetterButton(this, "copy external share link", [this] { CopyExternalLink(); });
    const bool is_running = GetBooru()->GetPort().has_value();
    copy_internal->Enable(is_running);
    copy_external_->Enable(is_running);

    wxButton* ok = NewDialogButton(this, wxID_OK, "ok");
    SetContent(Column({
                   intro,
                   Grow(WrapInGrid(this, {{"share name: ", name_}, {"share text: ", Grow(text_)}})),
                   Row({expiry_number_, expiry_unit_}),
                   EvenRow({copy_internal, copy_external_}),
                   Gap(),
                   ButtonRow({ok, NewDialogButton(this, wxID_CANCEL, "cancel")}),
               }),
               {350, -1});
    SetFocusLater(ok);
}

std::shared_ptr<const ServiceLocalBooru> DialogInputLocalBooruShare::GetBooru() const {
    return std::dynamic_pointer_cast<const ServiceLocalBooru>(context_.services().GetService(LOCAL_BOORU_SERVICE_KEY));
}

void DialogInputLocalBooruShare::ShowTimeout() {
    if (!info_.timeout) return expiry_number_->SetValue(std::nullopt);
    const int64_t time_left = std::max<int64_t>(*info_.timeout - GetNow(), 0);
    const int64_t unit = time_left < 12 * HOUR ? MINUTE : time_left < 7 * DAY ? HOUR : DAY;
    expiry_number_->SetValue(time_left / unit);
    expiry_unit_->SetValue(unit);
    rounded_time_left_ = GetShownTimeLeft();
}

std::optional<int64_t> DialogInputLocalBooruShare::GetShownTimeLeft() const {
    const std::optional<int64_t> number = expiry_number_->GetValue();
    return number ? std::optional(*number * expiry_unit_->GetValue()) : std::nullopt;
}

DialogInputLocalBooruShare::Info DialogInputLocalBooruShare::GetInfo() const {
    std::optional<int64_t> timeout = GetShownTimeLeft();
    if (timeout == rounded_time_left_) {
        timeout = info_.timeout;  // whoever only edits the text does not shorten the share
    } else if (timeout) {
        *timeout += GetNow();
    }
    return {info_.share_key, name_->GetText(), text_->GetText(), timeout, info_.hashes};
}

void DialogInputLocalBooruShare::CopyInternalLink() {
    const std::optional<int> port = GetBooru()->GetPort();
    if (!port) return ShowMessageBox(this, NOT_RUNNING);
    context_.publisher().pub(topic::clipboard,
                             fmt::format("http://127.0.0.1:{}/gallery?share_key={}", *port, info_.share_key.ToHex()));
}

// Asking the router for its address can take half a minute.
void DialogInputLocalBooruShare::CopyExternalLink() {
    const auto booru = GetBooru();
    if (!booru->GetPort()) ShowMessageBox(this, NOT_RUNNING);
    tasks_.Run(
        "make an external share link",
        [booru, share_key = info_.share_key, &publisher = context_.publisher()] {
            publisher.pub(topic::clipboard, booru->GetExternalShareURL(share_key));
        },
        [] {}, {.disable = {copy_external_}, .on_error = [this](std::exception_ptr error) {
                    ShowExternalLinkError(this, error);
                }});
}

void ShowExternalLinkError(wxWindow* parent, std::exception_ptr error) {
    ShowException(error);
    ShowMessageBox(parent,
                   fmt::format("Unfortunately, could not generate an external URL: {}\n\nNothing was copied. If your "
                               "router does not tell its address, enter it under services->manage services->local "
                               "booru, as the host override.",
                               Trim(DescribeError(error).text)));
}

std::optional<DialogInputLocalBooruShare::Info> EditLocalBooruShare(wxWindow* parent, GUIContext& context,
                                                                    const DialogInputLocalBooruShare::Info& share,
                                                                    bool new_share) {
    DialogInputLocalBooruShare dialog(parent, context, share, new_share);
    if (dialog.ShowModal() != wxID_OK) return std::nullopt;
    const DialogInputLocalBooruShare::Info edited = dialog.GetInfo();
    YamlValue record;
    record.Set("name", edited.name);
    record.Set("text", edited.text);
    record.Set("timeout", edited.timeout);
    record.Set("hashes", edited.hashes);
    context.db().Write(action::write_local_booru_share, edited.share_key, record);
    return edited;
}

}  // namespace tarvel::client
