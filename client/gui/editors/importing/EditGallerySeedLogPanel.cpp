#include "client/gui/editors/importing/EditGallerySeedLogPanel.h"

#include "client/core/options/ClientPaths.h"
#include "client/downloader/domains/URLTools.h"
#include "client/downloader/seeds/GallerySeed.h"
#include "client/downloader/seeds/GallerySeedLog.h"
#include "client/gui/editors/importing/SeedCells.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/lists/ListLayouts.h"
#include "client/gui/widgets/questions/Questions.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

EditGallerySeedLogPanel::EditGallerySeedLogPanel(wxWindow* parent, GUIContext& context, GalleryLogAccess access,
                                                 Value log)
    : EditPanel(parent), context_(context), access_(access), log_(std::move(log)) {
    tasks_.Subscribe(topic::gallery_seed_log_gallery_seeds_updated,
                     [this](const Bytes& key, const GallerySeeds& seeds) {
                         if (key == log_->GetGallerySeedLogKey()) UpdateRows(seeds);
                     });

    summary_ = new BetterStaticText(this, log_->GetStatus().status, wxST_ELLIPSIZE_END);
    list_ = new BetterListCtrl<GallerySeedPtr>(this, list_layout::gallery_seed_log,
                                               [this](const GallerySeedPtr& seed) { return GetRow(*seed); });
    list_->AddMenuCallable([this](wxMenu* menu) { FillMenu(menu); });
    list_->SetData(log_->GetGallerySeeds());
    SetSizer(Column({summary_, Grow(WithRoomForURLs(list_))}));
    SetFocusLater(list_);
}

// A duplicate has not been changed yet.
std::string EditGallerySeedLogPanel::DescribeValue() {
    return std::to_string(log_->GetStatusGenerationTime());
}

ListRow EditGallerySeedLogPanel::GetRow(const GallerySeed& seed) const {
    GallerySeed::Summary summary = seed.GetSummary();
    ListCell position("--", std::nullopt);
    try {
        const auto index = static_cast<int64_t>(log_->GetGallerySeedIndex(seed));
        position = {ToHumanInt(index), index};
    } catch (const DataMissing&) {
        // The notice of its removal is on its way.
    }
    return {std::move(position),
            RemoveUserInfo(summary.url),
            {std::string(status_string_lookup[summary.status]), summary.status},
            GetTimeCell(summary.created),
            GetTimeCell(summary.modified),
            GetNoteCell(summary.note)};
}

void EditGallerySeedLogPanel::UpdateRows(const GallerySeeds& seeds) {
    summary_->SetText(log_->GetStatus().status);
    const bool rows_stay = std::ranges::all_of(seeds, [this](const GallerySeedPtr& seed) {
        return list_->HasData(seed) && log_->FindEqualGallerySeed(*seed) == seed;
    });
    if (rows_stay) {
        list_->UpdateDatas(seeds);
    } else {
        list_->SetData(log_->GetGallerySeeds());  // the positions of the other seeds may have changed
    }
}

void EditGallerySeedLogPanel::FillMenu(wxMenu* menu) {
    if (!list_->HasSelected()) return;
    AppendMenuItem(menu, "copy urls", "Copy all the selected urls to clipboard.",
                   [this] { ToClipboard(JoinTexts(GetSelectedURLs(), "\n\n")); });
    AppendMenuItem(menu, "copy notes", "Copy all the selected notes to clipboard.", [this] { CopySelectedNotes(); });
    AppendSeparator(menu);
    AppendMenuItem(menu, "open urls", "Open all the selected urls in your web browser.", [this] {
        OpenURLsInWebBrowser(this, context_, GetSelectedURLs(),
                             "You have many objects selected--are you sure you want to open them all?");
    });
    AppendSeparator(menu);
    if (!access_.read_only) {
        AppendMenuItem(menu, "try again (just this one page)", "Schedule this url to occur again.",
                       [this] { TrySelectedAgain(false); });
        if (access_.can_generate_more_pages) {
            AppendMenuItem(menu, "try again (and allow search to continue)",
                           "Schedule this url to occur again and continue.", [this] { TrySelectedAgain(true); });
        }
    }
    AppendMenuItem(menu, "skip", "Skip all the selected urls.", [this] { SkipSelected(); });
}

std::vector<std::string> EditGallerySeedLogPanel::GetSelectedURLs() const {
    std::vector<std::string> urls;
    for (const GallerySeedPtr& seed : list_->GetSelected()) urls.push_back(seed->GetURL());
    return urls;
}

void EditGallerySeedLogPanel::CopySelectedNotes() {
    std::vector<std::string> notes;
    for (const GallerySeedPtr& seed : list_->GetSelected()) {
        if (std::string note = seed->GetNote(); !note.empty()) notes.push_back(std::move(note));
    }
    if (!notes.empty()) ToClipboard(JoinTexts(notes, "\n\n"));
}

void EditGallerySeedLogPanel::TrySelectedAgain(bool can_generate_more_pages) {
    GallerySeeds restarted;
    for (const GallerySeedPtr& seed : list_->GetSelected()) {
        restarted.push_back(seed->GenerateRestartedDuplicate(can_generate_more_pages));
    }
    log_->AddGallerySeeds(restarted);
}

void EditGallerySeedLogPanel::SkipSelected() {
    const GallerySeeds seeds = list_->GetSelected();
    for (const GallerySeedPtr& seed : seeds) seed->SetStatus(STATUS_SKIPPED);
    log_->NotifyGallerySeedsUpdated(seeds);
}

void OpenURLsInWebBrowser(wxWindow* parent, GUIContext& context, const std::vector<std::string>& urls,
                          std::string_view question) {
    constexpr size_t MANY_URLS = 10;
    if (urls.size() > MANY_URLS && !Confirm(parent, question)) return;
    for (const std::string& url : urls) {
        // The desktop would run anything else that a site put there.
        if (url.starts_with("http://") || url.starts_with("https://")) LaunchURLInWebBrowser(url, context.options());
    }
}

}  // namespace tarvel::client
