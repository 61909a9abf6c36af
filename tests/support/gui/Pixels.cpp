#include "tests/support/gui/Pixels.h"

#include <cstdlib>

#include <fmt/format.h>
#include <gdk/gdk.h>
#include <gtest/gtest.h>
#include <wx/window.h>

#include "tests/support/gui/Toolkit.h"

namespace tarvel::test {

unsigned GetPixel(wxWindow& window, wxPoint position) {
    position = window.ClientToScreen(position);
    GdkPixbuf* picture = gdk_pixbuf_get_from_window(gdk_get_default_root_window(), position.x, position.y, 1, 1);
    if (!picture) throw std::runtime_error("The point is not on the screen.");
    const guchar* pixel = gdk_pixbuf_get_pixels(picture);
    const unsigned colour = pixel[0] << 16 | pixel[1] << 8 | pixel[2];
    g_object_unref(picture);
    return colour;
}

bool WaitForPixel(wxWindow& window, wxPoint position, unsigned colour, int tolerance) {
    unsigned found = 0;
    const bool matched = WaitFor([&] {
        found = GetPixel(window, position);
        const auto is_near = [&](int shift) {
            return std::abs(static_cast<int>(found >> shift & 255) - static_cast<int>(colour >> shift & 255)) <=
                   tolerance;
        };
        return is_near(0) && is_near(8) && is_near(16);
    });
    EXPECT_TRUE(matched) << fmt::format("({}, {}) is {:06x}, not {:06x}.", position.x, position.y, found, colour);
    return matched;
}

std::filesystem::path MakeWithFFMPEG(const std::filesystem::path& path, const std::string& graph,
                                     const std::string& options) {
    const std::string command =
        fmt::format("ffmpeg -nostdin -loglevel error -y -f lavfi -i \"{}\" {} '{}'", graph, options, path.string());
    if (std::system(command.c_str()) != 0) throw std::runtime_error(fmt::format("This failed: {}", command));
    return path;
}

}  // namespace tarvel::test
