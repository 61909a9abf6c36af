#pragma once

#include <wx/panel.h>

#include "client/core/import_options/FilenameTaggingOptions.h"
#include "client/gui/widgets/windows/GUIContext.h"

namespace tarvel::client {

class AutoCompleteDropdownTagsWrite;
class CheckBox;
class ListBoxTagsStringsAddRemove;
class StaticBox;
class TextCtrl;

// The "simple" page of FilenameTaggingOptionsPanel: fixed tags, text files, and the names of files and directories.
class FilenameTaggingSimplePage : public wxPanel {
public:
    using Tags = std::set<std::string>;
    using PathsToTags = std::map<std::filesystem::path, Tags>;

    FilenameTaggingSimplePage(wxWindow* parent, GUIContext& context, ServiceKey service_key,
                              std::function<void()> on_change, const FilenameTaggingOptions& options,
                              bool with_file_list);

    void FillOptions(FilenameTaggingOptions& options) const;  // sets the fields that this page edits
    const PathsToTags& GetSingleTags() const { return single_tags_; }
    void SetSelectedPaths(std::vector<std::filesystem::path> paths);

    wxWindow* GetTagInput() const { return tag_input_; }  // for all files
    void EnterTags(const Tags& tags);                     // for all files
    void EnterSingleTags(const Tags& tags);               // for the selected files

private:
    using EnterCallback = std::function<void(const Tags&)>;
    struct NamePartControls {
        CheckBox* on;
        TextCtrl* tag_namespace;
    };

    wxWindow* MakeTagsForAllBox(const Tags& tags);
    wxWindow* MakeSingleTagsBox();
    wxWindow* MakeMiscBox(const FilenameTaggingOptions& options);
    std::vector<wxWindow*> AddTagInputs(StaticBox* box, const std::string& name, const EnterCallback& enter);
    NamePartControls AddNamePartRow(wxWindow* box, wxSizer* grid, std::string_view label,
                                    const FilenameTaggingOptions::NamePart& part);

    void PasteTags(const EnterCallback& enter);
    Tags RememberAndAddParents(const Tags& tags) const;
    void SingleTagsRemoved(const Tags& tags);

    GUIContext& context_;
    const ServiceKey service_key_;
    const std::function<void()> on_change_;
    std::vector<std::filesystem::path> selected_paths_;
    PathsToTags single_tags_;

    ListBoxTagsStringsAddRemove* tags_for_all_list_;
    wxWindow* tag_input_;
    ListBoxTagsStringsAddRemove* single_tags_list_ = nullptr;  // only with a file list
    std::vector<wxWindow*> single_tag_inputs_;
    CheckBox* load_from_txt_files_;
    NamePartControls filename_;
    std::map<int, NamePartControls> directories_;
};

}  // namespace tarvel::client
