#pragma once

#include <memory>

#include <wx/panel.h>

#include "client/core/options/MediaSort.h"
#include "client/gui/widgets/windows/WindowTasks.h"

namespace tarvel::client {

class ManagementController;
template <class T>
class BetterChoice;

// Chooses how a page sorts its files. With a management controller it keeps its value there and publishes
// topic::sort_media for that page; without one it only holds a value. GUI thread only.
class ChoiceSort : public wxPanel {
public:
    ChoiceSort(wxWindow* parent, GUIContext& context,
               std::shared_ptr<ManagementController> management_controller = nullptr);

    MediaSort GetSort() const;
    void SetSort(const MediaSort& sort);  // a type that is no longer offered becomes file size, ascending
    void BroadcastSort();

private:
    bool IsOurPage(const Bytes& page_key) const;
    void UpdateAscLabels(std::optional<SortOrder> order);  // nullopt: the default order of the type
    void UserChoseSort();

    GUIContext& context_;
    const std::shared_ptr<ManagementController> management_controller_;
    BetterChoice<MediaSort::Type>* type_;
    BetterChoice<SortOrder>* order_;
    WindowTasks tasks_{this};
};

}  // namespace tarvel::client
