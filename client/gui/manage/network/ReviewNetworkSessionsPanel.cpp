#include "client/gui/manage/network/ReviewNetworkSessionsPanel.h"

#include <fmt/format.h>

#include "client/downloader/domains/NetworkSessionManager.h"
#include "client/gui/editors/sites/EditNetworkContextPanel.h"
#include "client/gui/manage/network/ReviewNetworkSessionPanel.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/lists/BetterListCtrlPanel.h"
#include "client/gui/widgets/lists/ListLayouts.h"
#include "client/gui/widgets/questions/Questions.h"
#include "client/gui/widgets/windows/MainWindow.h"
#include "foundation/base/text/HumanTexts.h"

namespace tarvel::client {

namespace {

const NetworkContextTypes LISTED_TYPES{NETWORK_CONTEXT_DOMAIN, NETWORK_CONTEXT_TARVEL};

ListCell GetLatestExpiryCell(const std::vector<Cookie>& cookies) {
    if (cookies.empty()) return {"", -1};
    const std::optional<int64_t> latest = std::ranges::max(cookies, {}, &Cookie::expires).expires;
    if (!latest) return {"session", 0};
    return {ConvertTimestampToPrettyExpires(latest), latest};
}

}  // namespace

ReviewNetworkSessionsPanel::ReviewNetworkSessionsPanel(wxWindow* parent, GUIContext& context)
    : CookiesReviewPanel(parent, context, std::nullopt) {
    auto* panel = new BetterListCtrlPanel(this);
    list_ = panel->MakeList<NetworkContext>(list_layout::review_network_sessions,
                                            [this](const NetworkContext& listed) { return GetRow(listed); });
    list_->OnDelete([this] { ClearSelected(); });
    panel->AddButton("create new", [this] { CreateSession(); });
    AddImportButton(panel);
    panel->AddEditButton([this] { ReviewSelected(); }, "review");
    panel->AddButton("clear", [this] { ClearSelected(); }, Enabled::ON_SELECTION);
    panel->AddSeparator();
    panel->AddButton("refresh", [this] { RefreshList(); });
    show_empty_ = new CheckBox(this, "show empty");
    show_empty_->OnChange([this] { RefreshList(); });

    SetSizer(Column({Grow(panel), show_empty_}));
    RefreshList();
}

ListRow ReviewNetworkSessionsPanel::GetRow(const NetworkContext& network_context) const {
    const std::vector<Cookie> cookies = sessions_.GetSession(network_context)->cookies.GetCookies();
    return {
        network_context.ToString(), {ToHumanInt(std::ssize(cookies)), cookies.size()}, GetLatestExpiryCell(cookies)};
}

void ReviewNetworkSessionsPanel::RefreshList() {
    NetworkContexts listed = sessions_.GetNetworkContexts();
    std::erase_if(listed, [this](const NetworkContext& network_context) {
        if (std::ranges::count(LISTED_TYPES, network_context.context_type) == 0) return true;
        return !show_empty_->GetValue() && sessions_.GetSession(network_context)->cookies.GetCookies().empty();
    });
    list_->SetData(listed);
}

void ReviewNetworkSessionsPanel::CreateSession() {
    const auto token = tasks_.token();
    const auto entered = EditInDialog<EditNetworkContextPanel>(
        this, "enter new network context", context_, NetworkContext(NETWORK_CONTEXT_DOMAIN, std::string("example.com")),
        LISTED_TYPES, false);
    if (token.expired()) return;
    if (entered && entered->HasData()) sessions_.GetSession(*entered);
    show_empty_->SetValue(true);
    RefreshList();
}

void ReviewNetworkSessionsPanel::ReviewSelected() {
    for (const NetworkContext& selected : list_->GetSelected()) {
        ShowInFrame<ReviewNetworkSessionPanel>(context_.main_window()->GetFrame(),
                                               fmt::format("review session for {}", selected.ToString()), context_,
                                               selected);
    }
}

void ReviewNetworkSessionsPanel::ClearSelected() {
    const NetworkContexts selected = list_->GetSelected();
    if (selected.empty() ||
        !Confirm(this, "Clear these sessions? This will delete them completely.", {.focus_no = true}))
        return;
    for (const NetworkContext& network_context : selected) sessions_.ClearSession(network_context);
    RefreshList();
}

}  // namespace tarvel::client
