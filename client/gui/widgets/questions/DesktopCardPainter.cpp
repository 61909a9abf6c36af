#include "client/gui/widgets/questions/DesktopCardPainter.h"

#include <algorithm>

#include <wx/dcmemory.h>
#include <wx/image.h>
#include <wx/settings.h>

#include "client/gui/widgets/toolkit/GlobalBMPs.h"
#include "client/gui/widgets/toolkit/WxText.h"

namespace tarvel::client {

namespace {

wxFont GetCardFont(double scale) {
    wxFont font = wxSystemSettings::GetFont(wxSYS_DEFAULT_GUI_FONT);
    font.SetPointSize(static_cast<int>(font.GetPointSize() * scale));
    return font;
}

}  // namespace

Resolution DesktopCardPainter::MeasureText(const std::string& text, double scale) const {
    wxBitmap bitmap(1, 1, 24);
    wxMemoryDC dc(bitmap);
    dc.SetFont(GetCardFont(scale));
    const wxSize size = dc.GetTextExtent(ToWx(text));
    return {size.x, size.y};
}

PixelArray DesktopCardPainter::Paint(Resolution resolution, const std::vector<Line>& lines) const {
    wxBitmap bitmap(resolution.width, resolution.height, 24);
    {
        wxMemoryDC dc(bitmap);
        dc.SetBackground(*wxWHITE_BRUSH);
        dc.Clear();
        dc.DrawBitmap(GlobalBMPs::file_repository, resolution.width - 21, 5);
        dc.SetTextForeground(*wxBLACK);
        for (const Line& line : lines) {
            dc.SetFont(GetCardFont(line.scale));
            dc.DrawText(ToWx(line.text), line.x, line.y);
        }
    }
    const wxImage image = bitmap.ConvertToImage();
    const size_t size = static_cast<size_t>(resolution.width) * resolution.height * 3;
    auto pixels = AllocatePixels(size);
    std::copy_n(image.GetData(), size, pixels.get());
    return {resolution, 3, std::move(pixels)};
}

}  // namespace tarvel::client
