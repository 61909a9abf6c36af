#pragma once

#include <wx/panel.h>

#include "client/core/import_options/FilenameTaggingOptions.h"
#include "client/gui/widgets/lists/BetterListCtrl.h"

class wxListBox;

namespace tarvel::client {

class SpinCtrl;
class TextCtrl;

// Gives each file of a list the tag "namespace:number". An empty namespace turns it off.
struct FileNumbering {
    std::string tag_namespace = {};
    int64_t base = 1;
    int64_t step = 1;
};

// The "advanced" page of FilenameTaggingOptionsPanel: regular expressions, and a running number.
class FilenameTaggingAdvancedPage : public wxPanel {
public:
    FilenameTaggingAdvancedPage(wxWindow* parent, std::function<void()> on_change,
                                const FilenameTaggingOptions& options, bool with_file_list);

    void FillOptions(FilenameTaggingOptions& options) const;  // sets the fields that this page edits
    FileNumbering GetNumbering() const;

private:
    using QuickNamespace = std::pair<std::string, std::string>;  // the namespace and the regex

    wxWindow* MakeQuickNamespacesBox(const std::vector<QuickNamespace>& quick_namespaces);
    wxWindow* MakeRegexesBox(const std::vector<std::string>& regexes);
    wxWindow* MakeNumberingBox();

    std::optional<QuickNamespace> EditQuickNamespace(const QuickNamespace& quick_namespace);
    void AddRegex();
    void RemoveSelectedRegex();

    const std::function<void()> on_change_;

    BetterListCtrl<QuickNamespace>* quick_namespaces_;
    wxListBox* regexes_;
    TextCtrl* regex_input_;
    SpinCtrl* number_base_ = nullptr;  // these three only with a file list
    SpinCtrl* number_step_ = nullptr;
    TextCtrl* number_namespace_ = nullptr;
};

}  // namespace tarvel::client
