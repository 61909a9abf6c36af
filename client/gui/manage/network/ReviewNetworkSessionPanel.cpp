#include "client/gui/manage/network/ReviewNetworkSessionPanel.h"

#include <fmt/format.h>

#include "client/downloader/domains/NetworkSessionManager.h"
#include "client/gui/editors/sites/EditCookiePanel.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/lists/BetterListCtrlPanel.h"
#include "client/gui/widgets/lists/ListLayouts.h"
#include "client/gui/widgets/questions/Questions.h"
#include "foundation/base/Clock.h"
#include "foundation/base/text/HumanTexts.h"

namespace tarvel::client {

namespace {

ListRow GetRow(const Cookie& cookie) {
    return {
        cookie.name,
        cookie.value,
        cookie.domain,
        cookie.path,
        {cookie.expires ? ConvertTimestampToPrettyExpires(cookie.expires) : "session", cookie.expires.value_or(-1)}};
}

}  // namespace

ReviewNetworkSessionPanel::ReviewNetworkSessionPanel(wxWindow* parent, GUIContext& context,
                                                     const NetworkContext& network_context)
    : CookiesReviewPanel(parent, context, network_context), network_context_(network_context) {
    auto* description = new BetterStaticText(this, network_context.ToString());
    auto* panel = new BetterListCtrlPanel(this);
    list_ = panel->MakeList<Cookie, GetCookieKey>(list_layout::review_network_session, GetRow);
    list_->OnDelete([this] { DeleteSelected(); });
    panel->AddButton("add", [this] { Add(); });
    AddImportButton(panel);
    panel->AddEditButton([this] { Edit(list_->GetSelected()); });
    panel->AddDeleteButton();
    panel->AddSeparator();
    panel->AddButton("refresh", [this] { RefreshList(); });

    SetSizer(Column({description, Grow(panel)}));
    RefreshList();
}

void ReviewNetworkSessionPanel::RefreshList() {
    list_->SetData(sessions_.GetSession(network_context_)->cookies.GetCookies());
}

void ReviewNetworkSessionPanel::Add() {
    const bool is_domain = network_context_.context_type == NETWORK_CONTEXT_DOMAIN;
    Edit({Cookie{.name = "name",
                 .value = "123",
                 .domain = is_domain ? fmt::format(".{}", network_context_.GetText()) : "service domain",
                 .expires = GetNow() + EditCookiePanel::DEFAULT_LIFETIME}});
}

void ReviewNetworkSessionPanel::Edit(const std::vector<Cookie>& cookies) {
    const auto token = tasks_.token();
    for (const Cookie& cookie : cookies) {
        const auto edited = EditInDialog<EditCookiePanel>(this, "edit cookie", cookie);
        if (!edited) break;
        sessions_.GetSession(network_context_)->cookies.SetCookie(*edited);
        sessions_.SetDirty();
    }
    if (!token.expired()) RefreshList();
}

void ReviewNetworkSessionPanel::DeleteSelected() {
    const std::vector<Cookie> selected = list_->GetSelected();
    if (selected.empty() || !Confirm(this, "Delete all selected cookies?", {.focus_no = true})) return;
    const NetworkSessionPtr session = sessions_.GetSession(network_context_);
    for (const Cookie& cookie : selected) session->cookies.Clear(cookie.domain, cookie.path, cookie.name);
    sessions_.SetDirty();
    RefreshList();
}

}  // namespace tarvel::client
