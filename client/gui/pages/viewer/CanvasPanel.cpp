#include "client/gui/pages/viewer/CanvasPanel.h"

#include "client/core/Topics.h"
#include "client/core/options/LegacyOptions.h"
#include "client/gui/widgets/toolkit/SoftFrame.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "client/gui/widgets/windows/Menus.h"
#include "client/media/lists/PageTopics.h"

namespace tarvel::client {

CanvasPanel::CanvasPanel(wxWindow* parent, GUIContext& context, Bytes page_key)
    : Canvas(parent, context, ViewType::PREVIEW), page_key_(std::move(page_key)) {
    AddSoftFrame(this);
    SetCanFocus(false);  // it has no keys, so Tab passes by, and a click leaves the thumbnails theirs
    tasks_.Subscribe(topic::preview_changed, [this](const Bytes& key, const MediaPtr& media) {
        if (key == page_key_) SetMedia(context_.legacy_options().Load()->hide_preview ? nullptr : media);
    });
    tasks_.Subscribe(topic::media_focus_went_to_external_program, [this](const Bytes& key) {
        if (key == page_key_) MediaFocusWentToExternalProgram();
    });
    tasks_.Subscribe(topic::content_updates_gui, [this](const ContentUpdatesPtr& updates) {
        if (current_media_ && UpdatesTouchFile(*updates, current_media_->GetHash())) SetDirty();
    });
}

void CanvasPanel::ProcessMouse(wxMouseEvent& event) {
    if (!event.RightDown() || !current_media_) return;
    wxMenu* menu = CreateMenu();
    AddInfoMenu(menu);
    AddInboxAndTrashItems(menu, "inbox", "delete completely");
    AddManageOpenAndShareMenus(menu);
    ShowPopupMenu(this, menu);
}

}  // namespace tarvel::client
