#include "client/gui/manage/files/FilenameTaggingSimplePage.h"

#include <fmt/format.h>

#include "client/core/db_actions/TagActions.h"
#include "client/core/tag_rules/TagParentsManager.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/tags/AutoCompleteDropdownTagsWrite.h"
#include "client/gui/widgets/tags/ListBoxTagsStrings.h"
#include "foundation/base/text/ComposeText.h"
#include "foundation/base/text/Tags.h"
#include "foundation/base/text/Text.h"
#include "foundation/runtime/database/TarvelDB.h"

namespace tarvel::client {

namespace {

constexpr int LIST_ROWS = 4;

constexpr char TXT_HELP[] =
    "If you would like to add custom tags with your files, add a .txt file beside the file like so:\n\n"
    "my_file.jpg\nmy_file.jpg.txt\n\n"
    "And include your tags inside the .txt file in a newline-separated list (if you know how to script, generating "
    "these files automatically from another source of tags can save a lot of time!).\n\n"
    "Make sure you preview the results in the table above to be certain everything is parsing correctly. Until you "
    "are comfortable with this, you should test it on just one or two files.";

constexpr std::pair<int, const char*> DIRECTORY_POSITIONS[] = {{0, "first"},       {1, "second"},       {2, "third"},
                                                               {-3, "third last"}, {-2, "second last"}, {-1, "last"}};

}  // namespace

FilenameTaggingSimplePage::FilenameTaggingSimplePage(wxWindow* parent, GUIContext& context, ServiceKey service_key,
                                                     std::function<void()> on_change,
                                                     const FilenameTaggingOptions& options, bool with_file_list)
    : wxPanel(parent), context_(context), service_key_(std::move(service_key)), on_change_(std::move(on_change)) {
    SetSizer(Row({Grow(MakeTagsForAllBox(options.tags_for_all)), with_file_list ? Grow(MakeSingleTagsBox()) : nullptr,
                  Grow(MakeMiscBox(options))}));
}

wxWindow* FilenameTaggingSimplePage::MakeTagsForAllBox(const Tags& tags) {
    auto* box = new StaticBox(this, "tags for all");
    tags_for_all_list_ =
        new ListBoxTagsStringsAddRemove(box, context_, service_key_, [this](const Tags&) { on_change_(); });
    tags_for_all_list_->SetTags(tags);
    tags_for_all_list_->SetHeightNumChars(LIST_ROWS);
    box->Add(Grow(tags_for_all_list_));
    tag_input_ = AddTagInputs(box, "tags for all", [this](const Tags& entered) { EnterTags(entered); }).front();
    return box;
}

wxWindow* FilenameTaggingSimplePage::MakeSingleTagsBox() {
    auto* box = new StaticBox(this, "tags just for selected files");
    single_tags_list_ = new ListBoxTagsStringsAddRemove(box, context_, service_key_,
                                                        [this](const Tags& removed) { SingleTagsRemoved(removed); });
    single_tags_list_->SetHeightNumChars(LIST_ROWS);
    box->Add(Grow(single_tags_list_));
    single_tag_inputs_ =
        AddTagInputs(box, "tags just for selected files", [this](const Tags& entered) { EnterSingleTags(entered); });
    SetSelectedPaths({});
    return box;
}

std::vector<wxWindow*> FilenameTaggingSimplePage::AddTagInputs(StaticBox* box, const std::string& name,
                                                               const EnterCallback& enter) {
    auto* input =
        new AutoCompleteDropdownTagsWrite(box, context_, enter, LOCAL_FILE_SERVICE_KEY, service_key_,
                                          {.spoken_name = name, .expand_parents = true, .show_paste_button = true});
    auto* paste = new BetterButton(box, "paste tags", [this, enter] { PasteTags(enter); });
    SetMinSizeInCharacters(paste, 30);  // the width of the box
    box->Add({input, paste});
    return {input, paste};
}

wxWindow* FilenameTaggingSimplePage::MakeMiscBox(const FilenameTaggingOptions& options) {
    auto* box = new StaticBox(this, "misc");
    load_from_txt_files_ =
        new CheckBox(box, "try to load tags from neighbouring .txt files", options.load_from_neighbouring_txt_files);
    load_from_txt_files_->OnChange(on_change_);
    auto* help = new BetterBitmapButton(
        box, GlobalBMPs::help, [this] { ShowMessageBox(this, TXT_HELP); },
        "Show help regarding importing tags from .txt files.");

    auto* grid = new wxFlexGridSizer(2);
    grid->AddGrowableCol(1);
    filename_ = AddNamePartRow(box, grid, "add filename? [namespace]", options.add_filename);
    for (const auto& [index, position] : DIRECTORY_POSITIONS) {
        auto found = options.directories.find(index);
        directories_[index] =
            AddNamePartRow(box, grid, fmt::format("add {} directory? [namespace]", position),
                           found == options.directories.end() ? FilenameTaggingOptions::NamePart() : found->second);
    }
    box->Add({Row({load_from_txt_files_, Stretch(), help}), grid});
    return box;
}

FilenameTaggingSimplePage::NamePartControls FilenameTaggingSimplePage::AddNamePartRow(
    wxWindow* box, wxSizer* grid, std::string_view label, const FilenameTaggingOptions::NamePart& part) {
    const NamePartControls controls{new CheckBox(box, label, part.on), new TextCtrl(box, part.tag_namespace)};
    SetMinSizeInCharacters(controls.tag_namespace, 14);
    controls.on->OnChange(on_change_);
    controls.tag_namespace->OnChange(on_change_);
    grid->Add(controls.on, FLAGS_VCENTER);
    grid->Add(controls.tag_namespace, FLAGS_EXPAND_PERPENDICULAR);
    return controls;
}

void FilenameTaggingSimplePage::FillOptions(FilenameTaggingOptions& options) const {
    auto read = [](const NamePartControls& controls) {
        return FilenameTaggingOptions::NamePart{controls.on->GetValue(), controls.tag_namespace->GetText()};
    };
    options.tags_for_all = tags_for_all_list_->GetTags();
    options.load_from_neighbouring_txt_files = load_from_txt_files_->GetValue();
    options.add_filename = read(filename_);
    for (const auto& [index, controls] : directories_) options.directories[index] = read(controls);
}

void FilenameTaggingSimplePage::SetSelectedPaths(std::vector<std::filesystem::path> paths) {
    if (!single_tags_list_) return;
    selected_paths_ = std::move(paths);
    Tags tags;
    for (const std::filesystem::path& path : selected_paths_) {
        auto found = single_tags_.find(path);
        if (found != single_tags_.end()) tags.insert(found->second.begin(), found->second.end());
    }
    single_tags_list_->SetTags(tags);
    for (wxWindow* input : single_tag_inputs_) input->Enable(!selected_paths_.empty());
}

void FilenameTaggingSimplePage::EnterTags(const Tags& tags) {
    if (tags.empty()) return;
    tags_for_all_list_->AddTags(RememberAndAddParents(tags));
    on_change_();
}

void FilenameTaggingSimplePage::EnterSingleTags(const Tags& tags) {
    if (tags.empty() || selected_paths_.empty()) return;
    const Tags with_parents = RememberAndAddParents(tags);
    single_tags_list_->AddTags(with_parents);
    for (const std::filesystem::path& path : selected_paths_) {
        single_tags_[path].insert(with_parents.begin(), with_parents.end());
    }
    on_change_();
}

void FilenameTaggingSimplePage::SingleTagsRemoved(const Tags& tags) {
    for (const std::filesystem::path& path : selected_paths_) {
        std::erase_if(single_tags_[path], [&](const std::string& tag) { return tags.contains(tag); });
    }
    on_change_();
}

void FilenameTaggingSimplePage::PasteTags(const EnterCallback& enter) {
    Tags tags;
    try {
        tags = CleanTags(DeserialiseNewlinedTexts(ComposeText(GetClipboardText())));
    } catch (const DataMissing& error) {
        return ShowMessageBox(this, error.what());
    } catch (const std::exception&) {
        return ShowMessageBox(this, "I could not understand what was in the clipboard");
    }
    enter(tags);
}

// Puts the tags into the service's recent tags, and returns them with all their parents.
FilenameTaggingSimplePage::Tags FilenameTaggingSimplePage::RememberAndAddParents(const Tags& tags) const {
    context_.db().Write(action::push_recent_tags, service_key_, std::vector<std::string>(tags.begin(), tags.end()));
    Tags result = tags;
    for (const std::string& tag : tags) {
        for (const TagText& parent : context_.tag_parents().GetParents(service_key_, tag)) result.insert(parent.str());
    }
    return result;
}

}  // namespace tarvel::client
