#include "client/gui/widgets/dialogs/APIPermissionsPanels.h"

#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/tags/TagFilterButton.h"
#include "client/http/api/APIPermissionsRequest.h"

namespace tarvel::client {

CaptureAPIAccessPermissionsRequestPanel::CaptureAPIAccessPermissionsRequestPanel(wxWindow* parent,
                                                                                 APIPermissionsRequest& request)
    : ReviewPanel(parent), request_(request) {
    auto* text = new BetterStaticText(this, "waiting for request…", wxALIGN_CENTRE_HORIZONTAL);
    SetMinSizeInCharacters(text, 56);  // leaves room for the dialog's title
    SetSizer(Column({Gap(), text, Gap()}));
    request_.SetWindowOpen(true);
    tasks_.CallRepeating(0, 0.5, "check for an api request", [this] { CheckForRequest(); });
}

CaptureAPIAccessPermissionsRequestPanel::~CaptureAPIAccessPermissionsRequestPanel() {
    request_.SetWindowOpen(false);
}

void CaptureAPIAccessPermissionsRequestPanel::CheckForRequest() {
    if (permissions_ || !(permissions_ = request_.Take())) return;
    request_.SetWindowOpen(false);  // a second program would get a key that nobody ever accepts
    const auto alive = tasks_.token();
    ShowMessageBox(this, "Got request!");
    if (!alive.expired()) OKParent();
}

EditAPIPermissionsPanel::EditAPIPermissionsPanel(wxWindow* parent, GUIContext& context,
                                                 const APIPermissions& permissions)
    : EditPanel(parent), access_key_(permissions.GetAccessKey()) {
    auto* access_key = new TextCtrl(this, access_key_.ToHex(), wxTE_READONLY);
    SetMinSizeInCharacters(access_key, 66);
    name_ = new TextCtrl(this, permissions.GetName());
    name_->OnEnter([this] { OKParent(); });
    basic_permissions_ = new BetterCheckListBox<ClientAPIPermission>(this);
    for (ClientAPIPermission permission : {CLIENT_API_PERMISSION_ADD_FILES, CLIENT_API_PERMISSION_ADD_TAGS,
                                           CLIENT_API_PERMISSION_ADD_URLS, CLIENT_API_PERMISSION_SEARCH_FILES,
                                           CLIENT_API_PERMISSION_MANAGE_PAGES, CLIENT_API_PERMISSION_MANAGE_COOKIES}) {
        basic_permissions_->Append(basic_permission_to_str_lookup[permission], permission,
                                   permissions.HasPermission(permission));
    }
    SetMinSizeInCharacters(basic_permissions_, 30, 9);
    search_tag_filter_ = new TagFilterButton(
        this, context,
        "The API will only permit searching for tags that pass through this filter.\n\nIf you want to allow all tags, "
        "just leave it as is, permitting everything. If you want to limit it to just one tag, such as \"do waifu2x on "
        "this\", set up a whitelist with only that tag allowed.\n\nA tag without a namespace finds that tag in all "
        "namespaces. To keep files private, permit single tags instead of forbidding some.",
        permissions.GetSearchTagFilter());
    SetSizer(Column({Grow(WrapInGrid(this, {{"access key: ", access_key},
                                            {"name: ", name_},
                                            {"permissions: ", Grow(basic_permissions_)},
                                            {"tag search permissions: ", search_tag_filter_}}))}));
    basic_permissions_->OnChange([this] { UpdateEnabled(); });
    UpdateEnabled();
    name_->SelectAll();
    SetFocusLater(name_);
}

void EditAPIPermissionsPanel::UpdateEnabled() {
    search_tag_filter_->Enable(Contains(basic_permissions_->GetChecked(), CLIENT_API_PERMISSION_SEARCH_FILES));
}

std::shared_ptr<APIPermissions> EditAPIPermissionsPanel::GetValue() {
    const auto checked = basic_permissions_->GetChecked();
    return std::make_shared<APIPermissions>(name_->GetText(), access_key_,
                                            APIPermissions::BasicPermissions(checked.begin(), checked.end()),
                                            search_tag_filter_->GetValue());
}

}  // namespace tarvel::client
