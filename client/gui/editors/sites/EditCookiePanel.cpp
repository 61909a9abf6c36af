#include "client/gui/editors/sites/EditCookiePanel.h"

#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/inputs/TimeControls.h"
#include "foundation/base/Clock.h"
#include "foundation/base/text/HumanTexts.h"

namespace tarvel::client {

EditCookiePanel::EditCookiePanel(wxWindow* parent, Cookie cookie) : EditPanel(parent), cookie_(std::move(cookie)) {
    name_ = new TextCtrl(this, cookie_.name);
    value_ = new TextCtrl(this, cookie_.value);
    domain_ = new TextCtrl(this, cookie_.domain);
    path_ = new TextCtrl(this, cookie_.path);
    SetMinSizeInCharacters(value_, 48);

    auto* box = new StaticBox(this, "expires");
    expiry_ = new BetterStaticText(box);
    timestamp_ = new BetterStaticText(box);
    auto* lifetime =
        new TimeDeltaButton(box, {.min = 1200, .days = true, .hours = true, .minutes = true}, DEFAULT_LIFETIME);
    lifetime->OnChange([this, lifetime] {
        cookie_.expires = GetNow() + lifetime->GetSeconds();
        ShowExpiry();
    });
    box->Add({expiry_, WrapInGrid(box, {{"Actual expires as UTC Timestamp: ", timestamp_},
                                        {"Set expires as a delta from now: ", lifetime}})});

    ShowExpiry();
    SetSizer(Column(
        {WrapInGrid(this, {{"name: ", name_}, {"value: ", value_}, {"domain: ", domain_}, {"path: ", path_}}), box}));
    for (TextCtrl* box : {name_, value_, domain_, path_}) box->OnEnter([this] { OKParent(); });
    SetFocusLater(name_);
}

void EditCookiePanel::ShowExpiry() {
    expiry_->SetText(ConvertTimestampToPrettyExpires(cookie_.expires));
    timestamp_->SetText(cookie_.expires ? std::to_string(*cookie_.expires) : "none");
}

Cookie EditCookiePanel::GetValue() {
    return {name_->GetText(), value_->GetText(), domain_->GetText(), path_->GetText(), cookie_.expires, cookie_.secure};
}

}  // namespace tarvel::client
