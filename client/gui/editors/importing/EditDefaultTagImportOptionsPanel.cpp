#include "client/gui/editors/importing/EditDefaultTagImportOptionsPanel.h"

#include "client/core/import_options/TagImportOptions.h"
#include "client/downloader/parsing/PageParser.h"
#include "client/gui/editors/importing/EditTagImportOptionsPanel.h"
#include "client/gui/editors/importing/ImportOptionsButtons.h"
#include "client/gui/editors/importing/SeedCells.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/lists/BetterListCtrlPanel.h"
#include "client/gui/widgets/lists/ListLayouts.h"
#include "client/gui/widgets/questions/Questions.h"

namespace tarvel::client {

namespace {

constexpr int URL_TYPE_COLUMN = 1;

std::vector<URLClassPtr> GetClassesWithTags(std::vector<URLClassPtr> url_classes,
                                            const std::vector<PageParserPtr>& parsers,
                                            const URLClassKeysToParserKeys& links) {
    std::set<Bytes> parser_keys;
    for (const PageParserPtr& parser : parsers) parser_keys.insert(parser->GetParserKey());
    std::erase_if(url_classes, [&](const URLClassPtr& url_class) {
        if (url_class->url_type != URL_TYPE_POST && url_class->url_type != URL_TYPE_WATCHABLE) return true;
        const auto link = links.find(url_class->url_class_key);
        return link == links.end() || !link->second || !parser_keys.contains(*link->second);
    });
    return url_classes;
}

}  // namespace

EditDefaultTagImportOptionsPanel::EditDefaultTagImportOptionsPanel(wxWindow* parent, GUIContext& context,
                                                                   const std::vector<URLClassPtr>& url_classes,
                                                                   const std::vector<PageParserPtr>& parsers,
                                                                   const URLClassKeysToParserKeys& links,
                                                                   const DefaultTagImportOptions& options)
    : EditPanel(parent), context_(context), by_url_class_key_(options.by_url_class_key) {
    file_posts_ = new TagImportOptionsButton(this, context, options.file_posts, true);
    watchables_ = new TagImportOptionsButton(this, context, options.watchables, true);

    auto* panel = new BetterListCtrlPanel(this);
    list_ = panel->MakeList<URLClassPtr>(list_layout::default_tag_import_options,
                                         [this](const URLClassPtr& url_class) { return GetRow(*url_class); });
    list_->OnDelete([this] { Clear(); });
    list_->AddDatas(GetClassesWithTags(url_classes, parsers, links));
    list_->Sort(URL_TYPE_COLUMN);
    panel->AddButton(
        "copy",
        [this] {
            if (const OptionsPtr own = FindOptionsToCopy()) ToClipboard(own->DumpToString());
        },
        [this] { return FindOptionsToCopy() != nullptr; });
    panel->AddButton("paste", [this] { Paste(); }, Enabled::ON_SELECTION);
    panel->AddEditButton([this] { Edit(); });
    panel->AddButton("clear", [this] { Clear(); }, Enabled::ON_SELECTION);

    SetSizer(Column(
        {WrapInGrid(this, {{"default for file posts: ", file_posts_}, {"default for watchable urls: ", watchables_}}),
         Grow(panel)}));
}

ListRow EditDefaultTagImportOptionsPanel::GetRow(const URLClass& url_class) const {
    return {url_class.GetName(), std::string(url_type_string_lookup[url_class.url_type]),
            GetFlagCell(FindOwnOptions(url_class) != nullptr)};
}

TagImportOptionsPtr EditDefaultTagImportOptionsPanel::FindOwnOptions(const URLClass& url_class) const {
    const auto found = by_url_class_key_.find(url_class.url_class_key);
    return found == by_url_class_key_.end() ? nullptr : found->second;
}

TagImportOptionsPtr EditDefaultTagImportOptionsPanel::FindOptionsToCopy() const {
    return list_->HasOneSelected() ? FindOwnOptions(**list_->GetFirstSelected()) : nullptr;
}

void EditDefaultTagImportOptionsPanel::Paste() {
    const OptionsPtr pasted = PasteTagImportOptions(this);
    if (!pasted) return;
    for (const URLClassPtr& url_class : list_->GetSelected()) by_url_class_key_[url_class->url_class_key] = pasted;
    list_->UpdateDatas();
}

void EditDefaultTagImportOptionsPanel::Edit() {
    const wxWeakRef<wxWindow> alive(this);
    for (const URLClassPtr& url_class : list_->GetSelected()) {
        OptionsPtr options = FindOwnOptions(*url_class);
        if (!options) options = (url_class->url_type == URL_TYPE_POST ? file_posts_ : watchables_)->GetValue();
        const auto edited =
            EditInDialog<EditTagImportOptionsPanel>(this, "edit tag import options", context_, *options, true);
        if (!edited) break;
        by_url_class_key_[url_class->url_class_key] = *edited;
    }
    if (alive) list_->UpdateDatas();
}

void EditDefaultTagImportOptionsPanel::Clear() {
    if (!list_->HasSelected() || !Confirm(this, "Clear default tag import options for all selected?")) return;
    for (const URLClassPtr& url_class : list_->GetSelected()) by_url_class_key_.erase(url_class->url_class_key);
    list_->UpdateDatas();
}

DefaultTagImportOptions EditDefaultTagImportOptionsPanel::GetValue() {
    return {file_posts_->GetValue(), watchables_->GetValue(), by_url_class_key_};
}

std::string EditDefaultTagImportOptionsPanel::DescribeValue() {
    return DescribeData(std::tuple(file_posts_->GetValue(), watchables_->GetValue(), by_url_class_key_));
}

}  // namespace tarvel::client
