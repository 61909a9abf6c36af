#include "client/gui/manage/services/ReviewIPFSBox.h"

#include "client/core/ClientConstants.h"
#include "client/downloader/seeds/ImportContext.h"
#include "client/downloader/services/IPFSDaemon.h"
#include "client/gui/manage/services/IPFSDaemonStatusAndInteractionPanel.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/lists/BetterListCtrlPanel.h"
#include "client/gui/widgets/questions/Questions.h"
#include "client/media/db_actions/WriteContentUpdates.h"
#include "client/media/lists/PageTopics.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Text.h"
#include "foundation/runtime/database/TarvelDB.h"
#include "foundation/runtime/threads/ThreadShutdown.h"

namespace tarvel::client {

ReviewIPFSBox::ReviewIPFSBox(wxWindow* parent, GUIContext& context, ServicePtr service)
    : ReviewServiceBox(parent, context, std::move(service), "ipfs") {
    auto* daemon = new IPFSDaemonStatusAndInteractionPanel(this, [this] { return service_; });
    auto* panel = new BetterListCtrlPanel(this);
    list_ = panel->MakeList<ServiceDirectory, &ServiceDirectory::name>(
        list_layout::ipfs_shares, [](const ServiceDirectory& share) {
            return ListRow{share.name,
                           {ToHumanInt(share.num_files), share.num_files},
                           {ToHumanBytes(share.total_size), share.total_size},
                           share.note};
        });
    list_->OnDelete([this] { Unpin(); });
    panel->AddButton("copy multihashes", [this] { CopyMultihashes(); }, [this] { return list_->GetCount() > 0; });
    panel->AddButton("show selected in main gui", [this] { ShowSelectedInNewPages(); }, Enabled::ON_SELECTION);
    panel->AddEditButton([this] { SetNotes(); }, "set notes");
    panel->AddButton("unpin selected", [this] { Unpin(); }, Enabled::ON_SELECTION);
    Add({daemon, Grow(panel)});
}

void ReviewIPFSBox::ShowService() {
    Read([&db = context_.db(), key = service_->GetServiceKey()] { return db.Read(action::service_directories, key); },
         [this](const std::vector<ServiceDirectory>& shares) { list_->SetData(shares); });
}

void ReviewIPFSBox::CopyMultihashes() {
    std::vector<std::string> lines;
    for (const ServiceDirectory& share : list_->HasSelected() ? list_->GetSelected() : list_->GetData()) {
        lines.push_back(GetServiceAs<ServiceIPFS>()->GetMultihashPrefix() + share.name);
    }
    ToClipboard(JoinTexts(lines, "\n"));
}

void ReviewIPFSBox::ForEachSelected(std::string name, std::function<void(const std::string&)> work) {
    tasks_.Run(
        std::move(name),
        [shares = list_->GetSelected(), work = std::move(work)] {
            for (const ServiceDirectory& share : shares) work(share.name);
        },
        [] {}, {.disable = {list_->GetParent()}, .finally = [this] { QueueShowService(); }});
}

void ReviewIPFSBox::ShowSelectedInNewPages() {
    ForEachSelected(
        "show ipfs directories", [&context = context_, key = service_->GetServiceKey()](const auto& multihash) {
            const std::vector<Hash> hashes = context.db().Read(action::service_directory, key, multihash);
            context.publisher().pub(topic::new_page_query, {LOCAL_FILE_SERVICE_KEY, hashes, {}, "ipfs directory"});
            SleepUnlessShuttingDown(0.5);
        });
}

void ReviewIPFSBox::SetNotes() {
    const auto note = EnterText(this, "Set a note for these shares.",
                                {.default_text = list_->GetFirstSelected().value().note, .allow_blank = true});
    if (!note) return;
    ForEachSelected("set ipfs notes",
                    [&db = context_.db(), key = service_->GetServiceKey(), note](const auto& multihash) {
                        const std::vector<Hash> hashes = db.Read(action::service_directory, key, multihash);
                        const ContentUpdate update(CONTENT_TYPE_DIRECTORIES, CONTENT_UPDATE_ADD,
                                                   DirectoryRow{{hashes.begin(), hashes.end()}, multihash, *note});
                        WriteContentUpdatesSynchronous(db, {{key, {update}}});
                    });
}

void ReviewIPFSBox::Unpin() {
    if (!list_->HasSelected() || !Confirm(this, "Unpin (remove) all selected?", {.focus_no = true})) return;
    ForEachSelected("unpin ipfs directories", [service = service_](const auto& multihash) {
        IPFSDaemon(GetImportContext(), service).UnpinDirectory(multihash);
    });
}

}  // namespace tarvel::client
