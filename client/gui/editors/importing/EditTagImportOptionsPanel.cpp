#include "client/gui/editors/importing/EditTagImportOptionsPanel.h"

#include "client/core/import_options/TagImportOptions.h"
#include "client/core/services/ServicesManager.h"
#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/gui/editors/importing/EditServiceTagImportOptionsPanel.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/inputs/HelpRow.h"
#include "client/gui/widgets/questions/Questions.h"
#include "client/gui/widgets/tags/TagFilterButton.h"

namespace tarvel::client {

namespace {

constexpr char HELP[] =
    "Here you choose which tags the imported files get. The namespaces that a downloader can provide are offered for "
    "each of your tag services.\n\n"
    "To save time and bandwidth, the client normally does not fetch the page of a file that it already knows, so such "
    "a file gets no new tags. The 'fetch tags even' options override that. They are meant for one-off re-runs, for "
    "example when you missed the tags the first time.\n\n"
    "You can also set fixed additional tags, such as 'read later', which every imported file gets.\n\n"
    "If you always want the same tags from a downloader, it is best to set that once in the default tag import "
    "options dialog, under the network menu.";

constexpr char DEFAULT_TOOLTIP[] =
    "If this is checked, the client uses the defaults (as set in the default tag import options dialog) that are "
    "appropriate at the time of import.\n\n"
    "Relying on the defaults saves you from repeating every change across many subscriptions.\n\n"
    "Specific options are for one-off imports with unusual rules.";

constexpr char BLACKLIST_MESSAGE[] =
    "Any tag that this filter _excludes_ will be considered a blacklisted tag and will stop the file importing.\n\n"
    "So just put the tags you do not want in the simple blacklist. It is worth testing on a small scale before you "
    "rely on it.";

constexpr char BLACKLIST_TOOLTIP[] =
    "If a blacklist is set, any file that has any of the specified tags will not be imported. This typically avoids "
    "the bandwidth of downloading the file, as well.";

LabelledValues<TagImportOptionsPtr> GetDefaultChoices(const NetworkDomainManager& domains) {
    const DefaultTagImportOptions defaults = domains.GetDefaultTagImportOptions();
    LabelledValues<TagImportOptionsPtr> by_class;
    for (const URLClassPtr& url_class : domains.GetURLClasses()) {
        auto found = defaults.by_url_class_key.find(url_class->GetMatchKey());
        if (found != defaults.by_url_class_key.end()) by_class.emplace_back(url_class->GetName(), found->second);
    }
    std::ranges::sort(by_class);

    LabelledValues<TagImportOptionsPtr> choices = {{"file post default", defaults.file_posts},
                                                   {"watchable default", defaults.watchables}};
    if (!by_class.empty()) choices.emplace_back("----", nullptr);
    choices.insert(choices.end(), by_class.begin(), by_class.end());
    return choices;
}

}  // namespace

EditTagImportOptionsPanel::EditTagImportOptionsPanel(wxWindow* parent, GUIContext& context,
                                                     const TagImportOptions& options, bool show_downloader_options,
                                                     bool allow_default_selection)
    : EditPanel(parent), context_(context) {
    const LayoutItem help = HelpRow(this, HELP, "Show help regarding these tag options.");
    wxWindow* defaults_box = MakeDefaultsBox();
    defaults_box->Show(allow_default_selection);

    specific_options_ = new wxPanel(this);
    wxWindow* fetch_box = MakeFetchBox();
    fetch_box->Show(show_downloader_options);
    auto* column = Column({fetch_box});
    for (const KnownService& service :
         context.services().GetKnownServices({TAG_SERVICES.begin(), TAG_SERVICES.end()})) {
        auto* box =
            new EditServiceTagImportOptionsPanel(specific_options_, context, service.key, {}, show_downloader_options);
        service_boxes_[service.key] = box;
        AddToSizer(column, box);
    }
    specific_options_->SetSizer(column);
    SetSizer(Column({help, defaults_box, {specific_options_, FLAGS_EXPAND_SIZER_BOTH_WAYS}}));

    SetValue(options);
    // Without its box the default flag could never be cleared, and the whole panel would stay disabled.
    if (!allow_default_selection) is_default_->SetValue(false);
    EnableSpecificOptions();
}

wxWindow* EditTagImportOptionsPanel::MakeDefaultsBox() {
    auto* box = new StaticBox(this, "default options");
    is_default_ = WithToolTip(new CheckBox(box), DEFAULT_TOOLTIP);
    is_default_->OnChange([this] { EnableSpecificOptions(); });
    box->Add(
        {WrapInGrid(box, {{"rely on the appropriate default tag import options at the time of import: ", is_default_}}),
         new BetterButton(box, "load one of the default options", [this] { LoadDefaultOptions(); })});
    return box;
}

wxWindow* EditTagImportOptionsPanel::MakeFetchBox() {
    auto* box = new StaticBox(specific_options_, "fetch options");
    fetch_if_url_known_ = new CheckBox(box);
    fetch_if_hash_known_ = new CheckBox(box);
    blacklist_ =
        WithToolTip(new TagFilterButton(box, context_, BLACKLIST_MESSAGE, TagFilter(), true), BLACKLIST_TOOLTIP);
    box->Add(WrapInGrid(box, {{"fetch tags even if url recognised and file already in db: ", fetch_if_url_known_},
                              {"fetch tags even if hash recognised and file already in db: ", fetch_if_hash_known_},
                              {"set file blacklist: ", blacklist_}}));
    return box;
}

void EditTagImportOptionsPanel::SetValue(const TagImportOptions& options) {
    is_default_->SetValue(options.is_default);
    fetch_if_url_known_->SetValue(options.fetch_tags_even_if_url_known_and_file_already_in_db);
    fetch_if_hash_known_->SetValue(options.fetch_tags_even_if_hash_known_and_file_already_in_db);
    blacklist_->SetValue(options.tag_blacklist);
    SetToolTipText(blacklist_, BLACKLIST_TOOLTIP);
    for (const auto& [service_key, box] : service_boxes_) {
        auto found = options.services.find(service_key);
        box->SetValue(found == options.services.end() ? ServiceTagImportOptions() : found->second);
    }
}

void EditTagImportOptionsPanel::LoadDefaultOptions() {
    auto chosen =
        SelectFromList(this, "Select which default", GetDefaultChoices(context_.domain_manager()), {.sort = false});
    if (!chosen || !*chosen) return;
    SetValue(**chosen);
    EnableSpecificOptions();
}

void EditTagImportOptionsPanel::EnableSpecificOptions() {
    specific_options_->Enable(!is_default_->GetValue());
}

TagImportOptionsPtr EditTagImportOptionsPanel::GetValue() {
    if (is_default_->GetValue()) return MakeDefaultKindTagImportOptions();
    auto options = std::make_shared<TagImportOptions>();
    options->fetch_tags_even_if_url_known_and_file_already_in_db = fetch_if_url_known_->GetValue();
    options->fetch_tags_even_if_hash_known_and_file_already_in_db = fetch_if_hash_known_->GetValue();
    options->tag_blacklist = blacklist_->GetValue();
    for (const auto& [service_key, box] : service_boxes_) options->services[service_key] = box->GetValue();
    return options;
}

}  // namespace tarvel::client
