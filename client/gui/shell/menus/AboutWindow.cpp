#include "client/gui/shell/menus/AboutWindow.h"

#include <clocale>
#include <fstream>
#include <lz4.h>
#include <png.h>
#include <sqlite3.h>

#include <curl/curl.h>
#include <opencv2/core/utility.hpp>
#include <openssl/crypto.h>
#include <wx/aboutdlg.h>
#include <wx/filename.h>
#include <wx/uilocale.h>

#include "client/gui/shell/FrameGUI.h"
#include "client/gui/widgets/toolkit/GlobalBMPs.h"
#include "client/gui/widgets/toolkit/WxText.h"
#include "foundation/base/model/Constants.h"
#include "foundation/files/video/VideoHandling.h"
#include "foundation/runtime/system/TemporaryFiles.h"

namespace tarvel::client {
namespace {

struct Facts {
    std::string ffmpeg_version;
    std::string licence;
};

Facts ReadFacts() {
    std::ifstream licence(GetInstallation().license_path);
    return {GetFFMPEGVersion(), {std::istreambuf_iterator<char>(licence), {}}};
}

std::string Describe(const Facts& facts) {
    const std::pair<const char*, std::string> components[] = {
        {"FFMPEG", facts.ffmpeg_version},
        {"OpenCV", cv::getVersionString()},
        {"OpenSSL", OpenSSL_version(OPENSSL_VERSION_STRING)},
        {"libpng", PNG_LIBPNG_VER_STRING},
        {"libcurl", curl_version_info(CURLVERSION_NOW)->version},
        {"gumbo HTML parser", "present"},
        {"lz4", LZ4_VERSION_STRING},
        {"compiler", __VERSION__},
        {"SQLite", sqlite3_libversion()},
        {"wxWidgets", wxVERSION_NUM_DOT_STRING},
        {"temp dir", GetCurrentTempDir()},
        {"locale",
         fmt::format("{} / {}", std::setlocale(LC_CTYPE, nullptr), FromWx(wxUILocale::GetCurrent().GetName()))},
    };
    std::string text = "This client is the media management application of the tarvel software suite.\n";
    for (const auto& [name, version] : components) text += fmt::format("\n{}: {}", name, version);
    return text;
}

}  // namespace

void ShowAboutWindow(FrameGUI& frame) {
    frame.tasks().Run("read the versions of components", ReadFacts, [&frame](const Facts& facts) {
        wxAboutDialogInfo info;
        info.SetIcon(GetFrameIcon());
        info.SetName("tarvel client");
        info.SetVersion(ToWx(fmt::format("{}, using network version {}", SOFTWARE_VERSION, NETWORK_VERSION)));
        info.SetDescription(ToWx(Describe(facts)));
        info.SetLicence(ToWx(facts.licence));
        info.SetWebSite(
            wxFileName::FileNameToURL(wxFileName(ToWx((GetInstallation().help_dir / "index.html").string()))), "help");
        wxAboutBox(info, &frame);
    });
}

}  // namespace tarvel::client
