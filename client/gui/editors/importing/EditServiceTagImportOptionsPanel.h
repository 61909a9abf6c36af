#pragma once

#include "client/core/import_options/ServiceTagImportOptions.h"
#include "client/gui/widgets/controls/Containers.h"
#include "client/gui/widgets/windows/GUIContext.h"

namespace tarvel::client {

class BetterButton;
class CheckBox;
class TagFilterButton;

// A box, titled with the service's name, that edits which tags an importer writes to one tag service.
class EditServiceTagImportOptionsPanel : public StaticBox {
public:
    EditServiceTagImportOptionsPanel(wxWindow* parent, GUIContext& context, ServiceKey service_key,
                                     const ServiceTagImportOptions& options, bool show_downloader_options = true);

    ServiceTagImportOptions GetValue() const;
    void SetValue(const ServiceTagImportOptions& options);

private:
    wxWindow* MakeCogButton();
    wxWindow* MakeParsingBox();
    void EditAdditionalTags();
    void EditOnlyAddExistingTagsFilter();
    void UpdateControls();

    GUIContext& context_;
    const ServiceKey service_key_;
    ServiceTagImportOptions options_;  // but for the two values of the parsing box

    CheckBox* get_tags_;
    TagFilterButton* get_tags_filter_;
    BetterButton* additional_tags_;
};

}  // namespace tarvel::client
