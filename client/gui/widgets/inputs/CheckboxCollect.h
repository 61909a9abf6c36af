#pragma once

#include <memory>

#include <wx/panel.h>

#include "client/core/options/MediaCollect.h"
#include "client/gui/widgets/windows/WindowTasks.h"

class wxComboCtrl;

namespace tarvel::client {

class ManagementController;
template <class T>
class BetterChoice;

// Chooses the namespaces and ratings by which a page collects its files. With a management controller it keeps its
// value there and publishes topic::collect_media for that page; without one it only holds a value, which starts as the
// default of the options. GUI thread only.
class CheckboxCollect : public wxPanel {
public:
    CheckboxCollect(wxWindow* parent, GUIContext& context,
                    std::shared_ptr<ManagementController> management_controller = nullptr);
    ~CheckboxCollect() override;

    const MediaCollect& GetValue() const { return collect_; }
    void CollectValuesChanged();  // reads the controls and broadcasts the result

private:
    class Popup;

    void ReadControls();

    GUIContext& context_;
    const std::shared_ptr<ManagementController> management_controller_;
    MediaCollect collect_;
    wxComboCtrl* combo_;
    Popup* popup_;
    BetterChoice<bool>* collect_unmatched_;
    WindowTasks tasks_{this};
};

}  // namespace tarvel::client
