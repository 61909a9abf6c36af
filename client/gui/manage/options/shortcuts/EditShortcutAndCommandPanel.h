#pragma once

#include <map>

#include <wx/slider.h>

#include "client/core/commands/ApplicationCommand.h"
#include "client/core/commands/Shortcut.h"
#include "client/core/services/KnownServices.h"
#include "client/gui/widgets/controls/Choices.h"
#include "client/gui/widgets/windows/Panels.h"

namespace tarvel::client {

class CheckBox;
class GUIContext;
class ShortcutPanel;
class TextCtrl;

using ShortcutAndCommand = std::pair<Shortcut, ApplicationCommand>;

// Edits one row of a shortcut set. It has a box for each kind of command; the kind whose "set command" button was
// pressed last gives the value. The name of the set decides which commands are offered.
class EditShortcutAndCommandPanel : public EditPanel<ShortcutAndCommand> {
public:
    EditShortcutAndCommandPanel(wxWindow* parent, GUIContext& context, const ShortcutAndCommand& value,
                                std::string_view set_name);

    ShortcutAndCommand GetValue() override;

protected:
    std::string DescribeValue() override;

private:
    enum class Kind { SIMPLE, TAG, LIKE, NUMERICAL, INCREMENT };
    using ServiceChoice = BetterChoice<ServiceKey>;

    wxWindow* MakeSimpleBox(std::string_view set_name);
    wxWindow* MakeContentBox();
    wxWindow* MakeTagBox(wxWindow* parent);
    wxWindow* MakeLikeBox(wxWindow* parent);
    wxWindow* MakeNumericalBox(wxWindow* parent);
    wxWindow* MakeIncrementBox();
    ServiceChoice* MakeServiceChoice(wxWindow* parent, const std::vector<ServiceType>& types);
    wxWindow* MakeKindButton(wxWindow* parent, Kind kind);

    void ShowCommand(const ApplicationCommand& command);
    void SetKind(Kind kind);
    void CheckTagIsUsed();  // asks which command is meant if a tag was entered after the kind was set
    void UpdateSliderRange();
    KnownService GetRatingService(const ServiceChoice& choice) const;  // vetoes when there is none
    ApplicationCommand::Data GetCommandData() const;

    GUIContext& context_;
    Kind kind_ = Kind::SIMPLE;
    bool tag_is_newer_ = false;  // than the press of "set command"
    std::map<Kind, wxWindow*> kind_buttons_;

    ShortcutPanel* shortcut_;
    BetterChoice<std::string>* simple_action_;
    BetterChoice<ContentUpdateAction>* set_or_flip_;
    ServiceChoice* tag_service_;
    TextCtrl* tag_;
    ServiceChoice* like_service_;
    BetterRadioBox<std::optional<double>>* like_;
    ServiceChoice* numerical_service_;
    wxSlider* stars_;
    CheckBox* remove_rating_;
    ServiceChoice* increment_service_;
    BetterChoice<ContentUpdateAction>* increment_action_;
};

}  // namespace tarvel::client
