#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <tuple>
#include <vector>

#include <wx/bitmap.h>
#include <wx/image.h>

namespace tarvel {
class PixelArray;
}

namespace tarvel::client {

class ClientOptions;
class TarvelBitmap;

// A pool of bitmaps for drawing into, by size and depth. A bitmap from the pool holds whatever was last drawn into it.
// wxBitmap counts its references, so one that the pool drops stays valid for whoever still draws it.
//
// GUI thread only. GUIContext owns it.
class BitmapManager {
public:
    explicit BitmapManager(const ClientOptions& options) : options_(options) {}

    // The size is in window coordinates. Pass the window's GetContentScaleFactor, so that text is drawn sharply.
    wxBitmap GetBitmap(int width, int height, int depth = 24, double scale = 1);
    void ReleaseBitmap(wxBitmap bitmap);
    void MaintainMemory();  // empties the pool

    // The image that the option "media_background_bmp_path" names. Not IsOk when there is none or it does not load.
    wxBitmap GetMediaBackgroundBitmap();

private:
    using Key = std::tuple<int, int, int, double>;  // width and height in pixels, depth, scale

    const ClientOptions& options_;
    std::map<Key, std::vector<wxBitmap>> unused_;
    int64_t unused_memory_ = 0;
    std::optional<std::string> background_path_;
    wxBitmap background_;
};

// Copies of RGB or RGBA pixels. GUI thread only.
wxImage GetWxImage(const PixelArray& pixels);
wxBitmap GetWxBitmap(const PixelArray& pixels);
wxBitmap GetWxBitmap(const TarvelBitmap& bitmap);

}  // namespace tarvel::client
