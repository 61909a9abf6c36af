#include "client/core/options/ClientPaths.h"

#include "client/core/options/ClientOptions.h"
#include "client/core/options/LegacyOptions.h"
#include "foundation/base/text/PercentEncoding.h"
#include "foundation/runtime/system/Launching.h"
#include "foundation/runtime/system/RecycleBin.h"

namespace tarvel::client {

void DeletePath(const std::filesystem::path& path, const LegacyOptions& options, bool always_delete_fully) {
    if (options.delete_to_recycle_bin && !always_delete_fully) {
        RecyclePath(path);
    } else {
        tarvel::DeletePath(path);
    }
}

void LaunchURLInWebBrowser(const std::string& url, const ClientOptions& options) {
    LaunchURL(url, options.GetNoneableString("web_browser_path"));
}

void LaunchPathInWebBrowser(const std::filesystem::path& path, const ClientOptions& options) {
    std::string text = std::filesystem::absolute(path).generic_string();
    std::string anchor;
    if (const size_t page_end = text.rfind(".html#"); page_end != text.npos && text.find('/', page_end) == text.npos) {
        anchor = "#" + PercentEncode(text.substr(page_end + 6), "");
        text.resize(page_end + 5);
    }
    LaunchURLInWebBrowser(
        fmt::format("file:///{}{}", PercentEncode(text.substr(text.starts_with('/') ? 1 : 0), "/:"), anchor), options);
}

}  // namespace tarvel::client
