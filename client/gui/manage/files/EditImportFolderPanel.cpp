#include "client/gui/manage/files/EditImportFolderPanel.h"

#include <fmt/format.h>

#include "client/core/services/ServicesManager.h"
#include "client/gui/editors/importing/FileSeedCacheButton.h"
#include "client/gui/editors/importing/ImportOptionsButtons.h"
#include "client/gui/manage/files/EditFilenameTaggingOptionPanel.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/inputs/OptionsPanelMimes.h"
#include "client/gui/widgets/inputs/TimeControls.h"
#include "client/gui/widgets/lists/BetterListCtrlPanel.h"
#include "client/gui/widgets/lists/ListLayouts.h"
#include "client/gui/widgets/questions/Questions.h"
#include "foundation/runtime/system/DriveCalls.h"

namespace tarvel::client {

namespace {

struct Outcome {
    ImportStatus status;
    const char* label;
    const char* kind;  // in messages
};

constexpr Outcome OUTCOMES[] = {
    {STATUS_SUCCESSFUL_AND_NEW, "when a file imports successfully: ", "successful"},
    {STATUS_SUCCESSFUL_BUT_REDUNDANT, "when a file is already in the db: ", "redundant"},
    {STATUS_DELETED, "when a file has previously been deleted from the db: ", "deleted"},
    {STATUS_ERROR, "when a file fails to import: ", "failed"},
};

}  // namespace

EditImportFolderPanel::EditImportFolderPanel(wxWindow* parent, GUIContext& context, const ImportFolder& folder)
    : EditPanel(parent), context_(context), folder_(*folder.Duplicate()) {
    const Settings settings = folder.ToTuple();
    wxSizer* top_row = Row({Grow(MakeFolderBox(settings)), {MakeTagBox(settings), FLAGS_EXPAND_PERPENDICULAR}});
    SetSizer(Column({top_row, MakeFileBox(settings)}));
    UpdateEnabledControls();
    SetFocusLater(name_);
}

wxWindow* EditImportFolderPanel::MakeFolderBox(const Settings& settings) {
    auto* box = new StaticBox(this, "folder options");
    name_ = new TextCtrl(box, settings.name);
    path_ = new PathCtrl(box, PathRequest::Kind::FOLDER, settings.path);
    paused_ = new CheckBox(box, settings.paused);
    check_regularly_ = new CheckBox(box, settings.check_regularly);
    check_regularly_->OnChange([this] { UpdateEnabledControls(); });
    period_ = new TimeDeltaButton(box, {.min = 180, .days = true, .hours = true, .minutes = true}, settings.period);
    check_now_ = new CheckBox(box, settings.check_now);
    show_working_popup_ = new CheckBox(box, settings.show_working_popup);
    publish_to_popup_button_ = new CheckBox(box, settings.publish_files_to_popup_button);
    publish_to_page_ = new CheckBox(box, settings.publish_files_to_page);
    auto* queue = new FileSeedCacheButton(
        box, context_, [this] { return folder_.GetFileSeedCache(); },
        [this](FileSeedCachePtr cache) { folder_.SetFileSeedCache(std::move(cache)); });
    box->Add(WrapInGrid(box, {
                                 {"name: ", name_},
                                 {"folder path: ", path_},
                                 {"currently paused (if set, will not ever do any work): ", paused_},
                                 {"check regularly?: ", check_regularly_},
                                 {"check period: ", period_},
                                 {"check on manage dialog ok: ", check_now_},
                                 {"show a popup while working: ", show_working_popup_},
                                 {"publish new files to a popup button: ", publish_to_popup_button_},
                                 {"publish new files to a page: ", publish_to_page_},
                                 {"review currently cached import paths: ", Row({queue})},
                             }));
    return box;
}

wxWindow* EditImportFolderPanel::MakeFileBox(const Settings& settings) {
    auto* box = new StaticBox(this, "file options");
    mimes_ = new OptionsPanelMimes(box, ALLOWED_MIMES, 4);
    mimes_->SetValue(settings.mimes);
    std::vector<GridRow> action_rows;
    for (const Outcome& outcome : OUTCOMES)
        action_rows.push_back({outcome.label, MakeActionRow(box, settings, outcome.status)});
    file_import_options_ = new FileImportOptionsButton(box, context_, settings.file_import_options, false);
    box->Add(
        {new BetterStaticText(box, "mimes to import: "), mimes_, WrapInGrid(box, action_rows), file_import_options_});
    return box;
}

wxSizer* EditImportFolderPanel::MakeActionRow(wxWindow* box, const Settings& settings, ImportStatus status) {
    auto* action = new BetterChoice<ImportFolderAction>(box);
    for (const auto& [value, label] : import_folder_string_lookup) action->Append(label, value);
    action->SetValue(settings.actions.contains(status) ? settings.actions.at(status) : IMPORT_FOLDER_IGNORE);
    action->OnChange([this] { UpdateEnabledControls(); });
    auto* location = new PathCtrl(box, PathRequest::Kind::FOLDER);
    if (settings.action_locations.contains(status)) location->SetValue(settings.action_locations.at(status));
    actions_[status] = {action, location};
    return Row({action, Grow(location)});
}

wxWindow* EditImportFolderPanel::MakeTagBox(const Settings& settings) {
    auto* box = new StaticBox(this, "tag options");
    tag_import_options_ = new TagImportOptionsButton(box, context_, settings.tag_import_options, false);

    auto* tagging_box = new StaticBox(box, "filename tagging");
    auto* panel = new BetterListCtrlPanel(tagging_box);
    filename_tagging_ = panel->MakeList<ServiceTagging, &ServiceTagging::first>(
        list_layout::filename_tagging_options,
        [this](const ServiceTagging& entry) { return ListRow{context_.services().GetName(entry.first)}; });
    SetMinSizeInCharacters(filename_tagging_, 34);  // its title
    filename_tagging_->UseSimpleDelete();
    panel->AddButton("add", [this] { AddFilenameTagging(); });
    panel->AddEditButton([this] {
        filename_tagging_->EditSelected([this](const ServiceTagging& entry) { return EditFilenameTagging(entry); });
    });
    panel->AddDeleteButton();
    for (const auto& entry : settings.tag_service_keys_to_filename_tagging_options) {
        if (context_.services().ServiceExists(entry.first)) filename_tagging_->AddData(entry);
    }
    filename_tagging_->Sort();

    tagging_box->Add(Grow(panel));
    box->Add({tag_import_options_, Grow(tagging_box)});
    return box;
}

void EditImportFolderPanel::UpdateEnabledControls() {
    period_->Enable(check_regularly_->GetValue());
    for (const auto& [status, controls] : actions_) {
        controls.location->Enable(controls.action->GetValue() == IMPORT_FOLDER_MOVE);
    }
}

void EditImportFolderPanel::AddFilenameTagging() {
    const auto service_key = SelectServiceKey(this, {.service_types = {TAG_SERVICES.begin(), TAG_SERVICES.end()}});
    if (!service_key) return;
    const ServiceTagging blank(*service_key, {});
    if (filename_tagging_->HasData(blank)) {
        return ShowMessageBox(this, "You already have an entry for that service key! Please try editing it instead!");
    }
    if (auto entry = EditFilenameTagging(blank)) {
        filename_tagging_->AddData(*entry);
        filename_tagging_->Sort();
    }
}

std::optional<EditImportFolderPanel::ServiceTagging> EditImportFolderPanel::EditFilenameTagging(
    const ServiceTagging& entry) {
    auto options = EditInDialog<EditFilenameTaggingOptionPanel>(this, "edit filename tagging options", context_,
                                                                entry.first, entry.second);
    if (!options) return std::nullopt;
    return ServiceTagging(entry.first, *options);
}

ImportFolder::Settings EditImportFolderPanel::ReadSettings() const {
    Settings settings;
    settings.name = name_->GetText();
    settings.path = path_->GetValue();
    settings.mimes = mimes_->GetValue();
    settings.file_import_options = file_import_options_->GetValue();
    settings.tag_import_options = tag_import_options_->GetValue();
    for (const ServiceTagging& entry : filename_tagging_->GetData()) {
        settings.tag_service_keys_to_filename_tagging_options.insert(entry);
    }
    for (const auto& [status, controls] : actions_) {
        const ImportFolderAction action = controls.action->GetValue();
        settings.actions[status] = action;
        if (action == IMPORT_FOLDER_MOVE) settings.action_locations[status] = controls.location->GetValue();
    }
    settings.period = period_->GetSeconds();
    settings.check_regularly = check_regularly_->GetValue();
    settings.paused = paused_->GetValue();
    settings.check_now = check_now_->GetValue();
    settings.show_working_popup = show_working_popup_->GetValue();
    settings.publish_files_to_popup_button = publish_to_popup_button_->GetValue();
    settings.publish_files_to_page = publish_to_page_->GetValue();
    return settings;
}

void EditImportFolderPanel::CheckFolders(const ImportFolder& folder) {
    const auto check = [this, &context = context_, settings = folder.ToTuple(),
                        claims = folder.GetClaims()](const WindowTasks::Poster& poster) {
        const auto warn_if_missing = [&](const std::filesystem::path& path, const std::string& text) {
            if (!IsThere(path)) poster.Ask([this, text] { ShowMessageBox(this, text); });
        };
        warn_if_missing(
            settings.path,
            fmt::format("The path you have entered--\"{}\"--does not exist! The dialog will not force you to "
                        "correct it, but this import folder will do no work as long as the location is "
                        "missing!",
                        settings.path.string()));
        CheckClaims(claims, {GetLibraryClaims(context.files(), context.options()),
                             ReadFolderClaims(context.db(), SERIALISABLE_TYPE_EXPORT_FOLDER)});
        for (const Outcome& outcome : OUTCOMES) {
            const auto location = settings.action_locations.find(outcome.status);
            if (location == settings.action_locations.end()) continue;
            if (location->second.empty()) {
                throw VetoException(fmt::format("You must enter a path for your {} file move location!", outcome.kind));
            }
            warn_if_missing(location->second,
                            fmt::format("The path you have entered for your {} file move location--\"{}\"--does not "
                                        "exist! The dialog will not force you to correct it, but you should not let "
                                        "this import folder run until you have corrected or created it!",
                                        outcome.kind, location->second.string()));
        }
    };
    CheckOnWorker(DescribeValue(), check);
}

EditImportFolderPanel::Value EditImportFolderPanel::GetValue() {
    Settings settings = ReadSettings();
    if (settings.path.empty()) throw VetoException("You must enter a path to import from!");
    // The next start may have another working directory.
    settings.path = std::filesystem::absolute(settings.path);
    for (auto& [status, location] : settings.action_locations) {
        if (!location.empty()) location = std::filesystem::absolute(location);
    }
    auto folder = std::make_shared<ImportFolder>(folder_);
    folder->SetTuple(std::move(settings));
    CheckFolders(*folder);
    return folder;
}

// Of the queue, which may be long, only what changes with it.
std::string EditImportFolderPanel::DescribeValue() {
    ImportFolder folder;
    folder.SetTuple(ReadSettings());
    const FileSeedCache& queue = *folder_.GetFileSeedCache();
    return folder.DumpToString() + DumpJson(ToJsonList(queue.GetFileSeedCacheKey(), queue.GetStatusGenerationTime()));
}

}  // namespace tarvel::client
