#pragma once

#include <memory>
#include <utility>

#include "client/gui/widgets/windows/Dialogs.h"

namespace tarvel::client {

// Edits an object of a list, which the panel takes after the other arguments. Returns that object itself if nothing was
// changed, so that the list has no changes either; null on cancel. GUI thread only.
template <class Panel, class Object, class... Arguments>
std::shared_ptr<Object> EditObjectInDialog(wxWindow* parent, const WindowTitle& title,
                                           const std::shared_ptr<Object>& object, Arguments&&... arguments) {
    DialogEdit dialog(parent, title.text, title.frame_key);
    auto* panel = new Panel(&dialog, std::forward<Arguments>(arguments)..., *object);
    const auto edited = dialog.Edit(panel);
    if (!edited) return nullptr;
    return panel->HasChanges() ? *edited : object;
}

}  // namespace tarvel::client
