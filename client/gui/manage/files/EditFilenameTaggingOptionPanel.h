#pragma once

#include "client/core/import_options/FilenameTaggingOptions.h"
#include "client/gui/widgets/windows/Panels.h"
#include "client/gui/widgets/windows/WindowTasks.h"

namespace tarvel::client {

class FilenameTaggingOptionsPanel;
class TextCtrl;

// Edits an import folder's filename tagging for one service, and shows the tags that an example path would get.
class EditFilenameTaggingOptionPanel : public EditPanel<FilenameTaggingOptions> {
public:
    EditFilenameTaggingOptionPanel(wxWindow* parent, GUIContext& context, ServiceKey service_key,
                                   const FilenameTaggingOptions& options);

    FilenameTaggingOptions GetValue() override;

private:
    void ScheduleRefresh();
    void RefreshExample();

    const ServiceKey service_key_;
    TextCtrl* example_path_;
    TextCtrl* example_tags_;
    FilenameTaggingOptionsPanel* editor_;
    WindowTasks tasks_{this};
};

}  // namespace tarvel::client
