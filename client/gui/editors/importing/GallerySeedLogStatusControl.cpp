#include "client/gui/editors/importing/GallerySeedLogStatusControl.h"

#include "client/downloader/seeds/GallerySeedLog.h"
#include "client/gui/editors/importing/GallerySeedLogButton.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/toolkit/SoftFrame.h"
#include "client/gui/widgets/windows/MainWindow.h"

namespace tarvel::client {

GallerySeedLogStatusControl::GallerySeedLogStatusControl(wxWindow* parent, GUIContext& context, GalleryLogAccess access)
    : wxPanel(parent, wxID_ANY, wxDefaultPosition, wxDefaultSize, wxTAB_TRAVERSAL), context_(context) {
    summary_ = new BetterStaticText(this, "", wxST_ELLIPSIZE_END);
    button_ = new GallerySeedLogButton(this, context, access, [this] { return log_; });
    SetSizer(Row({{summary_, FLAGS_VCENTER_EXPAND_DEPTH_ONLY}, button_}));
    ShowStatus();

    if (MainWindow* main_window = context.main_window()) {
        main_window->RegisterUIUpdateWindow(this, [this] { TIMERUIUpdate(); });
    }
}

void GallerySeedLogStatusControl::SetGallerySeedLog(std::shared_ptr<GallerySeedLog> log) {
    log_ = std::move(log);
    ShowStatus();
}

void GallerySeedLogStatusControl::TIMERUIUpdate() {
    MainWindow* main_window = context_.main_window();
    if (log_ && main_window && main_window->IShouldRegularlyUpdate(this)) ShowStatus();
}

void GallerySeedLogStatusControl::ShowStatus() {
    const std::string status = log_ ? log_->GetStatus().status : "";
    summary_->SetText(log_ && status.empty() ? "no pages yet" : status);
    if (!status.empty()) AddSoftFrame(this, 4);
    button_->Enable(log_ != nullptr);
}

}  // namespace tarvel::client
