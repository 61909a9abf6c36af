#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "client/core/tags/ServiceKeysToTags.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "client/gui/widgets/windows/Panels.h"
#include "client/gui/widgets/windows/WindowTasks.h"

namespace tarvel::client {

// Shows files with the tags that their paths give them, on one page for each tag service. Its value has only the files
// that get tags; a worker finds them while the panel is disabled, and then the dialog closes. When neighbouring text
// files cannot be read, it names them and asks whether to go on without their tags.
class EditLocalImportFilenameTaggingPanel : public EditPanel<std::map<std::filesystem::path, ServiceKeysToTags>> {
public:
    EditLocalImportFilenameTaggingPanel(wxWindow* parent, GUIContext& context,
                                        std::vector<std::filesystem::path> paths);

    Value GetValue() override;

protected:
    std::string DescribeValue() override;

private:
    class ServicePage;
    struct Outcome;

    bool ConfirmMissingTags(const std::set<std::string>& errors);

    const std::shared_ptr<const std::vector<std::filesystem::path>> paths_;
    std::vector<ServicePage*> pages_;
    bool is_working_ = false;
    std::optional<Value> value_;  // once the worker is done
    WindowTasks tasks_{this};
};

}  // namespace tarvel::client
