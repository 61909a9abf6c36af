// Each line is a Set-Cookie header of one site. None may reach another site or break out of the Cookie header.

#include <cstdlib>

#include "client/downloader/domains/CookieJar.h"
#include "client/downloader/domains/URLTools.h"

using namespace tarvel::client;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    std::string_view text(reinterpret_cast<const char*>(data), size);
    const CookieOrigin origin{"www.shop.co.uk", "/cart/view", true};
    CookieJar jar;
    for (std::string_view header : SplitAt(text, '\n')) jar.Receive(header, origin);
    for (const char* other : {"bank.co.uk", "myshop.co.uk", "co.uk", "shop.co.uk.com"}) {
        if (!jar.GetHeader({other, origin.path, true}).empty()) std::abort();
    }

    try {
        for (Cookie& cookie : ParseCookiesTxt(text)) jar.SetCookie(std::move(cookie));
    } catch (const tarvel::ParseException&) {
    }
    if (jar.GetHeader(origin).find_first_of(std::string_view("\r\n\0", 3)) != std::string::npos) std::abort();
    return 0;
}
