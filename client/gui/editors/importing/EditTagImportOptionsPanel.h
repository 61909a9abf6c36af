#pragma once

#include <map>

#include "client/downloader/seeds/ImportContext.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "client/gui/widgets/windows/Panels.h"
#include "foundation/base/model/Keys.h"

namespace tarvel::client {

class CheckBox;
class EditServiceTagImportOptionsPanel;
class TagFilterButton;

// Edits which tags an importer fetches and writes, with one box for each tag service. With `allow_default_selection`
// the user may instead rely on the defaults that are in force at the time of import.
class EditTagImportOptionsPanel : public EditPanel<TagImportOptionsPtr> {
public:
    EditTagImportOptionsPanel(wxWindow* parent, GUIContext& context, const TagImportOptions& options,
                              bool show_downloader_options, bool allow_default_selection = false);

    TagImportOptionsPtr GetValue() override;

private:
    wxWindow* MakeDefaultsBox();
    wxWindow* MakeFetchBox();
    void SetValue(const TagImportOptions& options);
    void LoadDefaultOptions();
    void EnableSpecificOptions();

    GUIContext& context_;
    CheckBox* is_default_;
    wxWindow* specific_options_;
    CheckBox* fetch_if_url_known_;
    CheckBox* fetch_if_hash_known_;
    TagFilterButton* blacklist_;
    std::map<ServiceKey, EditServiceTagImportOptionsPanel*> service_boxes_;
};

}  // namespace tarvel::client
