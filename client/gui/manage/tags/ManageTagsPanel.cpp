#include "client/gui/manage/tags/ManageTagsPanel.h"

#include <algorithm>

#include <wx/app.h>

#include "client/core/options/LegacyOptions.h"
#include "client/core/services/ServicesManager.h"
#include "client/gui/manage/tags/ManageTagsPage.h"
#include "client/gui/manage/tags/TagServices.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/tags/AutoCompleteDropdown.h"
#include "client/gui/widgets/windows/CanvasTopics.h"
#include "client/gui/widgets/windows/UnenteredText.h"
#include "foundation/base/Exceptions.h"

namespace tarvel::client {

ManageTagsPanel::ManageTagsPanel(wxWindow* parent, GUIContext& context, const ServiceKey& file_service_key,
                                 const std::vector<MediaPtr>& media, std::optional<Viewer> viewer)
    : ManagePanel(parent), context_(context), viewer_(std::move(viewer)), notebook_(new ServiceNotebook(this)) {
    const std::vector<MediaPtr> files = DuplicateFiles(media);
    const ServiceKey default_key = context.legacy_options().Load()->default_tag_repository;
    for (const KnownService& service : context.services().GetKnownServices({LOCAL_TAG, TAG_REPOSITORY})) {
        auto* page = new ManageTagsPage(notebook_, context, file_service_key, service, files, viewer_.has_value(),
                                        [this] { OKParent(); });
        pages_.push_back(notebook_->AddServicePage(page, default_key));
    }
    SetSizer(Column({Grow(notebook_)}));
    if (viewer_) FollowViewer();
}

void ManageTagsPanel::FollowViewer() {
    tasks_.Subscribe(topic::canvas_new_display_media,
                     [this](const Bytes& key, const MediaPtr& media) { CanvasHasNewMedia(key, media); });
    Bind(EVT_SHOW_PREVIOUS,
         [this](wxCommandEvent&) { context_.publisher().pub(topic::canvas_show_previous, viewer_->canvas_key); });
    Bind(EVT_SHOW_NEXT,
         [this](wxCommandEvent&) { context_.publisher().pub(topic::canvas_show_next, viewer_->canvas_key); });
}

void ManageTagsPanel::CanvasHasNewMedia(const Bytes& canvas_key, const MediaPtr& media) {
    if (canvas_key != viewer_->canvas_key) return;
    const std::vector<MediaPtr> files = media ? DuplicateFiles({media}) : std::vector<MediaPtr>();
    for (ManageTagsPage* page : pages_) page->SetMedia(files);
}

void ManageTagsPanel::TryToClose() {
    if (!ConfirmWithoutUnenteredText(this)) throw VetoException();
}

void ManageTagsPanel::CommitChanges() {
    for (ManageTagsPage* page : pages_) {
        if (!page->HasChanges()) continue;
        CheckChangesCanBeSaved(context_.services(), page->GetService(), [page] { page->DropChanges(); });
        page->AddNewParents();
    }
    // One write is one step for the user to undo. Only rescinded petitions, which cannot be undone, need one of their
    // own: within one write the database makes new petitions first. The dialog does not wait for either: a tag for
    // 10,000 files takes more than half a second.
    ServiceKeysToContentUpdates rescinded_petitions, others;
    for (ManageTagsPage* page : pages_) {
        for (const ManageTagsPage::Group& group : page->GetGroupsOfContentUpdates()) {
            for (const ContentUpdate& update : group) {
                auto& updates = update.GetAction() == CONTENT_UPDATE_RESCIND_PETITION ? rescinded_petitions : others;
                updates[page->GetService().key].push_back(update);
            }
        }
    }
    if (!rescinded_petitions.empty()) context_.WriteContentUpdates(rescinded_petitions);
    if (!others.empty()) context_.WriteContentUpdates(others);
    for (ManageTagsPage* page : pages_) page->SaveRecentTags();
}

bool ManageTagsPanel::HasChanges() {
    return std::ranges::any_of(pages_, &ManageTagsPage::HasChanges);
}

void ManageTagsPanel::CleanBeforeDestroy() {
    tasks_.CancelAll();
    for (ManageTagsPage* page : pages_) page->CleanBeforeDestroy();
}

void ManageTagsPanel::SetFocus() {
    notebook_->SetSearchFocus();
}

bool ManageTagsPanel::ProcessApplicationCommand(const ApplicationCommand& command) {
    const auto* name = std::get_if<std::string>(&command.GetData());
    if (!name) return false;
    if (*name == "manage_file_tags") {
        OKParent();
    } else if (*name == "focus_media_viewer" && viewer_) {
        viewer_->take_focus();
    } else if (*name == "set_search_focus") {
        notebook_->SetSearchFocus();
    } else {
        return false;
    }
    return true;
}

void ShowManageTagsFrame(wxWindow* canvas, GUIContext& context, const ServiceKey& file_service_key,
                         const MediaPtr& media, ManageTagsPanel::Viewer viewer) {
    for (wxWindow* child : GetTLP(canvas)->GetChildren()) {
        auto* frame = dynamic_cast<FrameThatTakesScrollablePanel*>(child);
        if (!frame || wxTheApp->IsScheduledForDestruction(frame)) continue;
        if (auto* panel = dynamic_cast<ManageTagsPanel*>(frame->GetPanel())) {
            frame->Raise();
            panel->SetFocus();
            return;
        }
    }
    ShowInFrame<ManageTagsPanel>(canvas, {"manage tags", "manage_tags_frame"}, context, file_service_key,
                                 std::vector<MediaPtr>{media}, std::move(viewer));
}

}  // namespace tarvel::client
