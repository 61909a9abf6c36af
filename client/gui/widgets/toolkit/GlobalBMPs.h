#pragma once

#include <string_view>

#include <wx/bitmap.h>
#include <wx/icon.h>

namespace tarvel::client {

// An image of the static folder, read when it is first used. On a display with double scale it has twice the pixels, if
// there is such an image. GUI thread only.
class StaticBitmap {
public:
    constexpr explicit StaticBitmap(std::string_view file_name) : file_name_(file_name) {}

    // Always valid: a file that cannot be read is logged, and a transparent bitmap takes its place.
    const wxBitmap& Get() const;
    operator const wxBitmap&() const { return Get(); }

private:
    std::string_view file_name_;
};

// The shared icons, 16 by 16 pixels: new BetterBitmapButton(this, GlobalBMPs::cog, …).
namespace GlobalBMPs {
inline constexpr StaticBitmap bold{"text_bold.png"};
inline constexpr StaticBitmap italic{"text_italic.png"};
inline constexpr StaticBitmap underline{"text_underline.png"};
inline constexpr StaticBitmap align_left{"text_align_left.png"};
inline constexpr StaticBitmap align_center{"text_align_center.png"};
inline constexpr StaticBitmap align_right{"text_align_right.png"};
inline constexpr StaticBitmap align_justify{"text_align_justify.png"};
inline constexpr StaticBitmap indent_less{"text_indent_remove.png"};
inline constexpr StaticBitmap indent_more{"text_indent.png"};
inline constexpr StaticBitmap font{"font.png"};
inline constexpr StaticBitmap colour{"color_swatch.png"};
inline constexpr StaticBitmap link{"link.png"};
inline constexpr StaticBitmap link_break{"link_break.png"};
inline constexpr StaticBitmap drag{"drag.png"};
inline constexpr StaticBitmap transparent{"transparent.png"};
inline constexpr StaticBitmap downloading{"downloading.png"};
inline constexpr StaticBitmap file_repository{"file_repository_small.png"};
inline constexpr StaticBitmap file_repository_pending{"file_repository_pending_small.png"};
inline constexpr StaticBitmap file_repository_petitioned{"file_repository_petitioned_small.png"};
inline constexpr StaticBitmap ipfs{"ipfs_small.png"};
inline constexpr StaticBitmap ipfs_pending{"ipfs_pending_small.png"};
inline constexpr StaticBitmap ipfs_petitioned{"ipfs_petitioned_small.png"};
inline constexpr StaticBitmap collection{"collection.png"};
inline constexpr StaticBitmap inbox{"inbox.png"};
inline constexpr StaticBitmap trash{"trash.png"};
inline constexpr StaticBitmap refresh{"refresh.png"};
inline constexpr StaticBitmap archive{"archive.png"};
inline constexpr StaticBitmap to_inbox{"to_inbox.png"};
inline constexpr StaticBitmap delete_bmp{"trash.png"};
inline constexpr StaticBitmap trash_delete{"delete.png"};
inline constexpr StaticBitmap undelete{"undelete.png"};
inline constexpr StaticBitmap zoom_in{"zoom_in.png"};
inline constexpr StaticBitmap zoom_out{"zoom_out.png"};
inline constexpr StaticBitmap zoom_switch{"zoom_switch.png"};
inline constexpr StaticBitmap fullscreen_switch{"fullscreen_switch.png"};
inline constexpr StaticBitmap open_externally{"open_externally.png"};
inline constexpr StaticBitmap dump_ok{"dump_ok.png"};
inline constexpr StaticBitmap dump_recoverable{"dump_recoverable.png"};
inline constexpr StaticBitmap dump_fail{"dump_fail.png"};
inline constexpr StaticBitmap cog{"cog.png"};
inline constexpr StaticBitmap family{"family.png"};
inline constexpr StaticBitmap keyboard{"keyboard.png"};
inline constexpr StaticBitmap help{"help.png"};
inline constexpr StaticBitmap check{"check.png"};
inline constexpr StaticBitmap pause{"pause.png"};
inline constexpr StaticBitmap play{"play.png"};
inline constexpr StaticBitmap stop{"stop.png"};
inline constexpr StaticBitmap listctrl{"listctrl.png"};
inline constexpr StaticBitmap copy{"copy.png"};
inline constexpr StaticBitmap paste{"paste.png"};
inline constexpr StaticBitmap first{"first.png"};
inline constexpr StaticBitmap previous{"previous.png"};
inline constexpr StaticBitmap next_bmp{"next.png"};
inline constexpr StaticBitmap last{"last.png"};
}  // namespace GlobalBMPs

wxIcon GetFrameIcon();

}  // namespace tarvel::client
