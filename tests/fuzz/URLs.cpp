// URLs come from web pages. Any text must be handled or refused, and what is sent must go to the host that was counted.

#include <cstdlib>

#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/downloader/network/SendableURL.h"

using namespace tarvel;
using namespace tarvel::client;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    static const auto gallery = [] {
        auto url_class = std::make_shared<URLClass>("gallery");
        url_class->url_type = URL_TYPE_GALLERY;
        url_class->match_subdomains = true;
        url_class->gallery_index_type = GALLERY_INDEX_TYPE_PARAMETER;
        url_class->gallery_index_identifier = "page";
        return url_class;
    }();
    static const auto manager = [] {
        auto result = std::make_unique<NetworkDomainManager>();
        result->SetURLClasses({gallery});
        return result;
    }();

    std::string url(reinterpret_cast<const char*>(data), size);
    try {
        std::string domain = ConvertURLIntoDomain(url);
        if (URLParts::Split(url).netloc != domain) std::abort();
        manager->GetSearchURLs(url);
        if (gallery->Matches(url) && !gallery->Matches(gallery->GetNextGalleryPage(url))) std::abort();

        SendableURL sent(url);
        for (unsigned char c : sent.text) {
            if (c <= ' ' || c >= 0x7f) std::abort();
        }
        // Numeric addresses and international names are rewritten.
        bool is_plain_name = domain.find_first_not_of("ghijklmnopqrstuvw.") == std::string::npos;
        if (is_plain_name && sent.origin.host != domain) std::abort();
    } catch (const URLClassException&) {
    } catch (const NetworkException&) {
    }
    return 0;
}
