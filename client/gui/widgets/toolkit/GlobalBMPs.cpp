#include "client/gui/widgets/toolkit/GlobalBMPs.h"

#include <map>

#include <fmt/format.h>
#include <wx/display.h>
#include <wx/image.h>
#include <wx/imagpng.h>
#include <wx/log.h>

#include "client/gui/widgets/toolkit/WxText.h"
#include "foundation/base/model/Constants.h"
#include "foundation/base/text/Print.h"

namespace tarvel::client {

namespace {

wxBitmap LoadStaticImage(std::string_view file_name) {
    if (!wxImage::FindHandler(wxBITMAP_TYPE_PNG)) wxImage::AddHandler(new wxPNGHandler);
    const std::filesystem::path& folder = GetInstallation().static_dir;
    const std::string path = (folder / file_name).string();
    wxLogNull no_message_boxes;
    wxImage image;
    // With X11, all displays have the same scale.
    if (wxDisplay().GetScaleFactor() > 1 && image.LoadFile(ToWx((folder / "2x" / file_name).string()))) {
        return {image, wxBITMAP_SCREEN_DEPTH, 2};
    }
    if (!image.LoadFile(ToWx(path), wxBITMAP_TYPE_PNG)) {
        Print(fmt::format("The image \"{}\" could not be loaded.", path));
        image.Create(16, 16);
        image.SetMaskColour(0, 0, 0);
    }
    return {image};
}

}  // namespace

const wxBitmap& StaticBitmap::Get() const {
    // Never destroyed: the toolkit ends before static objects do.
    static auto* bitmaps = new std::map<std::string, wxBitmap, std::less<>>;
    auto found = bitmaps->find(file_name_);
    if (found == bitmaps->end()) found = bitmaps->emplace(file_name_, LoadStaticImage(file_name_)).first;
    return found->second;
}

wxIcon GetFrameIcon() {
    wxIcon icon;
    icon.CopyFromBitmap(StaticBitmap("tarvel_32_non-transparent.png"));
    return icon;
}

}  // namespace tarvel::client
