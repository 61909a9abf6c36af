#include "client/gui/editors/importing/FileSeedCacheStatusControl.h"

#include "client/downloader/seeds/FileSeedCache.h"
#include "client/gui/editors/importing/FileSeedCacheButton.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/toolkit/SoftFrame.h"
#include "client/gui/widgets/windows/MainWindow.h"
#include "client/media/lists/PageTopics.h"
#include "foundation/base/text/HumanTexts.h"

namespace tarvel::client {

namespace {

constexpr double ANNOUNCEMENT_PERIOD = 0.5;  // seconds; a changed tab has GTK paint the whole window

}  // namespace

FileSeedCacheStatusControl::FileSeedCacheStatusControl(wxWindow* parent, GUIContext& context,
                                                       std::optional<Bytes> page_key)
    : wxPanel(parent, wxID_ANY, wxDefaultPosition, wxDefaultSize, wxTAB_TRAVERSAL),
      context_(context),
      page_key_(std::move(page_key)) {
    summary_ = new BetterStaticText(this, "", wxST_ELLIPSIZE_END);
    progress_ = new BetterStaticText(this, "", wxST_ELLIPSIZE_END);
    button_ = new FileSeedCacheButton(this, context, [this] { return cache_; });
    gauge_ = new Gauge(this);
    auto* texts = Column({summary_, progress_});
    SetSizer(Column({Grow(Row({{texts, FLAGS_VCENTER_EXPAND_DEPTH_ONLY}, button_})), gauge_}));
    SetMinSize({-1, GetSizer()->GetMinSize().y});  // what is below must not move when the first file comes
    ShowStatus();

    if (MainWindow* main_window = context.main_window()) {
        main_window->RegisterUIUpdateWindow(this, [this] { TIMERUIUpdate(); });
    }
}

void FileSeedCacheStatusControl::SetFileSeedCache(std::shared_ptr<FileSeedCache> cache) {
    cache_ = std::move(cache);
    ShowStatus();
}

void FileSeedCacheStatusControl::TIMERUIUpdate() {
    if (!cache_) return;
    const auto value_range = cache_->GetValueRange();
    const bool page_has_progressed =
        page_key_ && announced_value_range_ != value_range && GetUptime() >= next_announcement_time_;
    if (page_has_progressed) {
        announced_value_range_ = value_range;
        next_announcement_time_ = GetUptime() + ANNOUNCEMENT_PERIOD;
        context_.publisher().pub(topic::refresh_page_name, *page_key_);
    }

    MainWindow* main_window = context_.main_window();
    if (page_has_progressed || (main_window && main_window->IShouldRegularlyUpdate(this))) ShowStatus();
}

void FileSeedCacheStatusControl::ShowStatus() {
    const FileSeedCacheStatus status = cache_ ? cache_->GetStatus() : FileSeedCacheStatus();
    const auto [done, total] = status.value_range;
    summary_->SetText(cache_ && total == 0 ? "no files yet" : status.status);
    progress_->SetText(total == 0 ? "" : ConvertValueRangeToPrettyString(done, total));
    gauge_->SetProgress(done, std::max<int64_t>(total, 1));
    button_->Enable(cache_ != nullptr);
    if (total > 0) AddSoftFrame(this, 4);
    if (progress_->Show(total > 0)) Layout();
}

}  // namespace tarvel::client
