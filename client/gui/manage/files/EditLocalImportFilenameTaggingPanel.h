#pragma once

#include <filesystem>

#include "client/core/tags/ServiceKeysToTags.h"
#include "client/gui/widgets/base/GUIContext.h"
#include "client/gui/widgets/base/Panels.h"

namespace tarvel::client {

// Shows files with the tags that their paths give them, on one page for each tag service. Its value has only the files
// that get tags. It vetoes when a neighbouring text file cannot be read, since the import might delete that file.
class EditLocalImportFilenameTaggingPanel : public EditPanel<std::map<std::filesystem::path, ServiceKeysToTags>> {
public:
    EditLocalImportFilenameTaggingPanel(wxWindow* parent, GUIContext& context,
                                        std::vector<std::filesystem::path> paths);

    Value GetValue() override;

private:
    class ServicePage;

    std::vector<ServicePage*> pages_;
};

}  // namespace tarvel::client
