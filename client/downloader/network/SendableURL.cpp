#include "client/downloader/network/SendableURL.h"

#include <algorithm>
#include <cctype>

#include <curl/curl.h>
#include <fmt/format.h>
#include <unicode/uidna.h>

#include "client/downloader/domains/URLTools.h"
#include "foundation/base/text/PercentEncoding.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

// Keeps valid %XX escapes and the `safe` characters; a lone "%" becomes "%25".
std::string EncodeIllegal(std::string_view text, std::string_view safe) {
    auto is_hex = [&](size_t i) { return i < text.size() && std::isxdigit(static_cast<unsigned char>(text[i])); };
    std::string result;
    for (size_t i = 0; i < text.size(); ++i) {
        bool is_escape = text[i] == '%' && is_hex(i + 1) && is_hex(i + 2);
        result += is_escape ? "%" : PercentEncode(text.substr(i, 1), safe);
    }
    return result;
}

// curl would convert international names by the process's locale, which need not be UTF-8.
std::string ConvertHostToASCII(std::string_view host) {
    if (std::ranges::all_of(host, [](unsigned char c) { return c < 0x80; })) return ToLower(host);
    UErrorCode error = U_ZERO_ERROR;
    icu::LocalUIDNAPointer idna(uidna_openUTS46(UIDNA_NONTRANSITIONAL_TO_ASCII, &error));
    UIDNAInfo info = UIDNA_INFO_INITIALIZER;
    char ascii[256];
    int length = uidna_nameToASCII_UTF8(idna.getAlias(), host.data(), static_cast<int>(host.size()), ascii,
                                        sizeof ascii, &info, &error);
    if (U_FAILURE(error) || info.errors) throw NetworkException("That url's host name was not valid!");
    return std::string(ascii, length);
}

std::string GetPart(CURLU* url, CURLUPart part, unsigned flags = 0) {
    char* text = nullptr;
    if (curl_url_get(url, part, &text, flags) != CURLUE_OK) return {};
    return std::unique_ptr<char, decltype(&curl_free)>(text, curl_free).get();
}

}  // namespace

SendableURL::SendableURL(std::string_view url) {
    URLParts parts = URLParts::Split(url);
    if (parts.scheme != "http" && parts.scheme != "https") {
        throw NetworkException("Only http and https urls can be fetched!");
    }
    std::string_view host = RemovePort(parts.netloc);
    parts.netloc = ConvertHostToASCII(host) + parts.netloc.substr(host.size());
    // Nothing may make curl see another host than the one that the network contexts were made for.
    if (parts.netloc.empty() ||
        parts.netloc.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789.-_:[]") != std::string::npos) {
        throw NetworkException("That url's host name was not valid!");
    }

    constexpr std::string_view LEGAL = "!$&'()*+,/:;=?@[]";
    parts.user_info = EncodeIllegal(parts.user_info, "!$&'()*+,:;=");
    parts.path = parts.path.empty() ? "/" : EncodeIllegal(parts.path, LEGAL);
    parts.params = EncodeIllegal(parts.params, LEGAL);
    parts.query = EncodeIllegal(parts.query, LEGAL);
    parts.fragment.clear();

    std::unique_ptr<CURLU, decltype(&curl_url_cleanup)> parsed(curl_url(), curl_url_cleanup);
    if (CURLUcode error = curl_url_set(parsed.get(), CURLUPART_URL, parts.Join().c_str(), 0)) {
        throw NetworkException(fmt::format("That url was not valid: {}", curl_url_strerror(error)));
    }
    text = GetPart(parsed.get(), CURLUPART_URL);
    port = GetPart(parsed.get(), CURLUPART_PORT, CURLU_DEFAULT_PORT);
    origin = {GetPart(parsed.get(), CURLUPART_HOST), GetPart(parsed.get(), CURLUPART_PATH), parts.scheme == "https"};
}

}  // namespace tarvel::client
