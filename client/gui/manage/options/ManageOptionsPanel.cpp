#include "client/gui/manage/options/ManageOptionsPanel.h"

#include "client/core/Topics.h"
#include "client/gui/manage/options/pages/Pages.h"
#include "client/gui/widgets/controls/ListBook.h"
#include "foundation/runtime/threads/Publisher.h"

namespace tarvel::client {
namespace {

constexpr std::pair<const char*, void (*)(OptionGroup)> PAGES[] = {
    {"gui", FillGUIPage},
    {"gui pages", FillGUIPagesPage},
    {"connection", FillConnectionPage},
    {"external programs", FillExternalProgramsPage},
    {"files and trash", FillFilesAndTrashPage},
    {"file viewing statistics", FillFileViewingStatisticsPage},
    {"speed and memory", FillSpeedAndMemoryPage},
    {"maintenance and processing", FillMaintenancePage},
    {"media", FillMediaPage},
    {"sound", FillSoundPage},
    {"default system predicates", FillDefaultSystemPredicatesPage},
    {"colours", FillColoursPage},
    {"regex favourites", FillRegexFavouritesPage},
    {"sort/collect", FillSortCollectPage},
    {"downloading", FillDownloadingPage},
    {"duplicates", FillDuplicatesPage},
    {"importing", FillImportingPage},
    {"tag presentation", FillTagPresentationPage},
    {"tag suggestions", FillTagSuggestionsPage},
    {"tags", FillTagsPage},
    {"thumbnails", FillThumbnailsPage},
};

// All pages get this size in characters, so that the dialog keeps its own while the user turns them, or what a small
// display has room for. Larger pages scroll.
const wxSize PAGE_SIZE{112, 34};

}  // namespace

ManageOptionsPanel::ManageOptionsPanel(wxWindow* parent, GUIContext& context)
    : ManagePanel(parent),
      context_(context),
      original_legacy_(context.legacy_options().Load()),
      original_(context.options().Duplicate()) {
    auto* book = new ListBook(this);
    const wxSize room = GetDisplaySize(this) * 0.75;
    for (const auto& [name, fill] : PAGES) {
        auto* page = new OptionsPage(book, context);
        fill(OptionGroup(*page, page));
        wxSize size = ConvertTextToPixels(page, PAGE_SIZE);
        size.DecTo(room);
        page->SetMinSize(size);
        book->AddPage(name, name, page);
        pages_.push_back(page);
    }
    SetSizer(Column({Grow(book)}));
}

void ManageOptionsPanel::CommitChanges() {
    context_.legacy_options().Update([this](const auto& old_options) {
        auto legacy = std::make_shared<LegacyOptions>(*old_options);
        for (const OptionsPage* page : pages_) page->UpdateOptions(*legacy, context_.options());
        return legacy;
    });

    // They are in force at once, although a busy database may store and announce them much later, or fail to.
    context_.publisher().pub(topic::notify_new_options);
    context_.publisher().pub(topic::clear_all_thumbnails);
    context_.SaveOptions();
    context_.SaveClientOptions();
}

bool ManageOptionsPanel::HasChanges() {
    LegacyOptions legacy = *original_legacy_;
    const auto original = original_->Duplicate(), options = original_->Duplicate();
    for (const OptionsPage* page : pages_) page->UpdateOptions(legacy, *options);
    // The stored form of a proxy is encrypted, and so differs each time.
    for (const NoneableStringOption proxy : {NoneableStringOption("http_proxy"), NoneableStringOption("https_proxy")}) {
        if (options->GetNoneableString(proxy) != original->GetNoneableString(proxy)) return true;
        for (ClientOptions* dumped : {options.get(), original.get()}) dumped->SetNoneableString(proxy, std::nullopt);
    }
    return legacy.ToYaml() != original_legacy_->ToYaml() || options->DumpToString() != original->DumpToString();
}

}  // namespace tarvel::client
