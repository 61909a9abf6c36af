#pragma once

#include "client/gui/manage/files/FilenameTaggingAdvancedPage.h"
#include "client/gui/manage/files/FilenameTaggingSimplePage.h"
#include "client/gui/widgets/controls/Containers.h"

namespace tarvel::client {

// All that a FilenameTaggingOptionsPanel says about the files of a list, as a value that a worker can use.
struct FileListTagger {
    ServiceKey service_key;
    FilenameTaggingOptions options;
    FilenameTaggingSimplePage::PathsToTags single_tags;
    FileNumbering numbering;

    // Reads the neighbouring text file if the options want that, and throws when it cannot.
    std::set<std::string> GetTags(size_t index, const std::filesystem::path& path, const TagRules& rules) const;
};

// The tags in one line, for previews. One that holds a comma stands in quotes.
std::string ToPreview(const std::set<std::string>& tags);

// Edits the filename tagging options of one tag service. With a file list it also offers tags for single files and a
// running number. Every edit calls `on_change`. GUI thread only.
class FilenameTaggingOptionsPanel : public BetterNotebook {
public:
    FilenameTaggingOptionsPanel(wxWindow* parent, GUIContext& context, ServiceKey service_key,
                                const std::function<void()>& on_change, const FilenameTaggingOptions& options = {},
                                bool with_file_list = false);

    FilenameTaggingOptions GetFilenameTaggingOptions() const;
    FileListTagger GetTagger() const;
    wxWindow* GetTagInput() const { return simple_->GetTagInput(); }
    void SetSelectedPaths(std::vector<std::filesystem::path> paths) { simple_->SetSelectedPaths(std::move(paths)); }

private:
    const ServiceKey service_key_;
    FilenameTaggingSimplePage* simple_;
    FilenameTaggingAdvancedPage* advanced_;
};

}  // namespace tarvel::client
