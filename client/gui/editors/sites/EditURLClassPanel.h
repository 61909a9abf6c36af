#pragma once

#include "client/gui/editors/sites/URLClassRules.h"
#include "client/gui/widgets/controls/Choices.h"
#include "client/gui/widgets/lists/BetterListCtrl.h"
#include "client/gui/widgets/lists/EditableListBoxes.h"
#include "client/gui/widgets/windows/Panels.h"

namespace tarvel::client {

class BetterStaticText;
class CheckBox;
class SpinCtrl;
class StringConverterButton;
class TextCtrl;

// Edits a URL class, keeping its key, and shows at each change what it makes of its example URL, which must match.
class EditURLClassPanel : public EditPanel<URLClassPtr> {
public:
    EditURLClassPanel(wxWindow* parent, const URLClass& url_class);

    URLClassPtr GetValue() override;

private:
    using Parameter = URLClass::Parameters::value_type;
    using ParameterPtr = std::shared_ptr<const Parameter>;

    wxSizer* MakeSettings(const URLClass& url_class);
    wxWindow* MakeGalleryBox(const URLClass& url_class);
    wxSizer* MakeExample(const URLClass& url_class);
    wxWindow* MakePathBox(const URLClass& url_class);
    wxWindow* MakeParametersBox();

    std::optional<URLClass::Component> EditComponent(const URLClass::Component& component, const char* title,
                                                     const char* kind);
    ParameterPtr EditParameter(const ParameterPtr& parameter);  // null for a new one, and on cancel

    URLClass ReadControls() const;
    void UpdateGalleryIndex();
    void UpdateControls();
    void EventURLTypeChanged();
    void EventAssociationChanged();

    const Bytes key_;
    const std::vector<ParameterPtr> initial_parameters_;
    GalleryIndexChoices gallery_index_choices_;

    TextCtrl* name_;
    BetterChoice<URLType>* url_type_;
    BetterChoice<std::string>* scheme_;
    TextCtrl* netloc_;
    CheckBox* match_subdomains_;
    CheckBox* keep_subdomains_;
    CheckBox* multiple_files_;
    CheckBox* associate_;
    QueueListBox<URLClass::Component>* path_components_;
    BetterListCtrl<ParameterPtr>* parameters_;
    wxWindow* gallery_box_;
    BetterChoice<GalleryIndex>* gallery_index_;
    SpinCtrl* gallery_delta_;
    TextCtrl* example_url_;
    StringConverterButton* api_converter_;
    BetterStaticText* verdict_;
    TextCtrl* normalised_url_;
    TextCtrl* api_url_;
    TextCtrl* next_page_url_;
};

}  // namespace tarvel::client
