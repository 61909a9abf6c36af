#pragma once

#include <memory>
#include <string>

#include "client/core/commands/ApplicationCommand.h"
#include "foundation/base/Actions.h"
#include "foundation/base/Bytes.h"

namespace tarvel::client {

// The topics between a canvas, its hover windows and its tag frame. Subscribers ignore every canvas key but their own.

class Media;

namespace topic {

// ---- to the canvas
inline constexpr Topic<ApplicationCommand, Bytes> canvas_application_command{"canvas_application_command"};
inline constexpr Topic<Bytes> canvas_close{"canvas_close"};
inline constexpr Topic<Bytes> canvas_delete{"canvas_delete"};
inline constexpr Topic<Bytes> canvas_fullscreen_switch{"canvas_fullscreen_switch"};
inline constexpr Topic<Bytes> canvas_manage_tags{"canvas_manage_tags"};
inline constexpr Topic<Bytes> canvas_show_next{"canvas_show_next"};
inline constexpr Topic<Bytes> canvas_show_previous{"canvas_show_previous"};
inline constexpr Topic<Bytes> canvas_undelete{"canvas_undelete"};

// ---- from the canvas
// What it now shows, or null. Published on the GUI thread only.
inline constexpr Topic<Bytes, std::shared_ptr<Media>> canvas_new_display_media{"canvas_new_display_media"};
inline constexpr Topic<Bytes, std::string> canvas_new_index_string{"canvas_new_index_string"};
inline constexpr Topic<Bytes, double> canvas_new_zoom{"canvas_new_zoom"};

}  // namespace topic

}  // namespace tarvel::client
