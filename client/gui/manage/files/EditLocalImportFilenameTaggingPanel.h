#pragma once

#include <filesystem>

#include "client/core/tags/ServiceKeysToTags.h"
#include "client/gui/widgets/base/GUIContext.h"
#include "client/gui/widgets/base/Panels.h"

namespace tarvel::client {

// Shows files with the tags that their paths give them, on one page for each tag service. Its value has only the files
// that get tags. When neighbouring text files cannot be read, it names them and asks whether to go on without their
// tags.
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
