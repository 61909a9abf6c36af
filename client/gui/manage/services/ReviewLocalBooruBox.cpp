#include "client/gui/manage/services/ReviewLocalBooruBox.h"

#include <fmt/format.h>

#include "client/core/ClientConstants.h"
#include "client/core/Topics.h"
#include "client/core/db_actions/StoredObjectActions.h"
#include "client/core/services/ServiceLocalServerService.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/questions/Questions.h"
#include "client/media/lists/PageTopics.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Text.h"
#include "foundation/runtime/database/TarvelDB.h"

namespace tarvel::client {

namespace {

using Share = DialogInputLocalBooruShare::Info;

std::vector<Share> ReadShares(TarvelDB& db) {
    std::vector<Share> shares;
    for (const auto& [share_key, record] : db.Read(action::local_booru_shares)) {
        try {
            shares.push_back({share_key, record.Get<std::string>("name"), record.Get<std::string>("text"),
                              record.Get<std::optional<int64_t>>("timeout"), record.Get<std::vector<Hash>>("hashes")});
        } catch (const SerialisationException&) {
            shares.push_back(
                {share_key, "(damaged share)", "It cannot be read, so it is not served.", std::nullopt, {}});
        }
    }
    return shares;
}

}  // namespace

ReviewLocalBooruBox::ReviewLocalBooruBox(wxWindow* parent, GUIContext& context, ServicePtr service)
    : ReviewServiceBox(parent, context, std::move(service), "local booru") {
    status_ = new BetterStaticText(this);
    panel_ = new BetterListCtrlPanel(this);
    list_ = panel_->MakeList<Share, &Share::share_key>(list_layout::local_booru_shares, [](const Share& share) {
        return ListRow{share.name,
                       share.text,
                       {ConvertTimestampToPrettyExpires(share.timeout), share.timeout.value_or(INT64_MAX)},
                       {ToHumanInt(std::ssize(share.hashes)), share.hashes.size()}};
    });
    list_->OnDelete([this] { Delete(); });
    auto can_copy = [this] { return list_->HasSelected() && GetServiceAs<ServiceLocalBooru>()->GetPort(); };
    panel_->AddEditButton([this] { list_->EditSelected([this](const Share& share) { return Edit(share); }); });
    panel_->AddDeleteButton();
    panel_->AddSeparator();
    panel_->AddButton("open in new page", [this] { OpenInNewPages(); }, Enabled::ON_SELECTION);
    panel_->AddButton("copy internal share url", [this] { CopyInternalURLs(); }, can_copy);
    panel_->AddButton("copy external share url", [this] { CopyExternalURLs(); }, can_copy);
    Add({status_, Grow(panel_)});
    tasks_.Subscribe(topic::refresh_local_booru_shares, [this] { QueueShowService(); });
}

void ReviewLocalBooruBox::ShowService() {
    status_->SetText(GetLocalServerStatus("local booru"));
    panel_->UpdateButtons();
    Read([&db = context_.db()] { return ReadShares(db); },
         [this](const std::vector<Share>& shares) { list_->SetData(shares); });
}

std::optional<Share> ReviewLocalBooruBox::Edit(const Share& share) {
    return EditLocalBooruShare(this, context_, share);
}

void ReviewLocalBooruBox::Delete() {
    const std::vector<Share> shares = list_->GetSelected();
    if (shares.empty() || !ConfirmRemoval(this, shares.size(), {.focus_no = true})) return;
    for (const Share& share : shares) context_.db().Write(action::delete_local_booru_share, share.share_key);
    list_->DeleteDatas(shares);
}

void ReviewLocalBooruBox::OpenInNewPages() {
    for (const Share& share : list_->GetSelected()) {
        context_.publisher().pub(
            topic::new_page_query,
            {LOCAL_FILE_SERVICE_KEY, share.hashes, {}, fmt::format("booru share: {}", share.name)});
    }
}

int ReviewLocalBooruBox::GetRunningPort() const {
    const auto port = GetServiceAs<ServiceLocalBooru>()->GetPort();
    if (!port) throw VetoException("The local booru is not currently running!");
    return *port;
}

void ReviewLocalBooruBox::CopyInternalURLs() {
    std::vector<std::string> urls;
    for (const Share& share : list_->GetSelected()) {
        urls.push_back(
            fmt::format("http://127.0.0.1:{}/gallery?share_key={}", GetRunningPort(), share.share_key.ToHex()));
    }
    ToClipboard(JoinTexts(urls, "\n"));
}

void ReviewLocalBooruBox::CopyExternalURLs() {
    GetRunningPort();
    tasks_.Run(
        "make external share urls",
        [booru = GetServiceAs<ServiceLocalBooru>(), shares = list_->GetSelected()] {
            std::vector<std::string> urls;
            for (const Share& share : shares)
                urls.push_back(booru->GetExternalShareURL(share.share_key));  // asks the router
            return JoinTexts(urls, "\n");
        },
        [](const std::string& text) { ToClipboard(text); },
        {.disable = {panel_}, .on_error = [this](std::exception_ptr error) { ShowExternalLinkError(this, error); }});
}

}  // namespace tarvel::client
