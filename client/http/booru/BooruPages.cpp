#include "client/http/booru/BooruPages.h"

#include "foundation/base/text/HtmlText.h"
#include "foundation/base/text/HumanTexts.h"

namespace tarvel::client {

namespace {

// The welcome page of this site, which says what it is.
constexpr const char* PRODUCT_PAGE = "/";

std::string MakeLink(const char* path, const Bytes& share_key, const Hash& hash) {
    return std::string(path) + "?share_key=" + share_key.ToHex() + "&hash=" + hash.ToHex();
}

std::string MakeParagraphs(const std::string& text) {
    std::string paragraphs = "<p>";
    for (char letter : EscapeHtml(text)) {
        if (letter == '\n') {
            paragraphs += "</p><p>";
        } else if (letter != '\r') {
            paragraphs += letter;
        }
    }
    return paragraphs + "</p>";
}

std::string MakePage(const LocalBooruCache::Share& share, const std::string& style, const std::string& media) {
    std::string name = EscapeHtml(share.name);
    std::string page =
        "<!DOCTYPE html>\n<html>\n<head>\n<meta charset=\"utf-8\">\n<title>" +
        (name.empty() ? "tarvel network local booru share" : name) +
        "</title>\n<link rel=\"shortcut icon\" href=\"tarvel.ico\">\n<link rel=\"stylesheet\" href=\"style.css\">\n" +
        style + "</head>\n<body>\n<div class=\"timeout\">This share " + ConvertTimestampToPrettyExpires(share.timeout) +
        ".</div>\n";
    if (!name.empty()) page += "<h3>" + name + "</h3>\n";
    if (!share.text.empty()) page += MakeParagraphs(share.text) + "\n";
    return page + "<div class=\"media\">\n" + media + "</div>\n<div class=\"footer\"><a href=\"" + PRODUCT_PAGE +
           "\">tarvel network</a></div>\n</body>\n</html>\n";
}

std::string MakeSize(const MediaResult& file) {
    auto [width, height] = file.GetResolution();
    if (!width || !height) return "";
    return " width=\"" + std::to_string(*width) + "\" height=\"" + std::to_string(*height) + "\"";
}

}  // namespace

std::string MakeGalleryPage(const Bytes& share_key, const LocalBooruCache::Share& share,
                            std::pair<int, int> thumbnail_size) {
    std::string style = "<style>.thumbnail_container { width: " + std::to_string(thumbnail_size.first) +
                        "px; height: " + std::to_string(thumbnail_size.second) + "px; }</style>\n";
    std::string media;
    for (const MediaResultPtr& file : share.media_results) {
        media += "<span class=\"thumbnail\"><span class=\"thumbnail_container\"><a href=\"" +
                 MakeLink("page", share_key, file->GetHash()) + "\"><img src=\"" +
                 MakeLink("thumbnail", share_key, file->GetHash()) + "\"></a></span></span>\n";
    }
    return MakePage(share, style, media);
}

std::string MakeFilePage(const Bytes& share_key, const LocalBooruCache::Share& share, const MediaResult& file) {
    const Mime mime = file.GetMime();
    const std::string source = MakeLink("file", share_key, file.GetHash());
    const std::string attributes = MakeSize(file) + " src=\"" + source + "\"";
    const std::string link =
        "<p><a href=\"" + source + "\">link to " + std::string(mime_string_lookup[mime]) + " file</a></p>\n";
    std::string media;
    if (Contains(IMAGES, mime)) {
        media = "<img" + attributes + ">\n";
    } else if (Contains(VIDEO, mime)) {
        media = "<video" + attributes + " controls loop autoplay></video>\n" + link;
    } else if (mime == APPLICATION_FLASH) {
        media = "<embed" + attributes + ">\n" + link;
    } else {
        media = link;
    }
    return MakePage(share, "", media);
}

}  // namespace tarvel::client
