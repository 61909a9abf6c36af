#include "client/http/booru/BooruPages.h"

#include <fmt/format.h>

#include "foundation/base/text/HtmlText.h"
#include "foundation/base/text/HumanTexts.h"

namespace tarvel::client {

namespace {

// The welcome page of this site, which says what it is.
constexpr const char* PRODUCT_PAGE = "/";

std::string MakeLink(const char* path, const Bytes& share_key, const Hash& hash) {
    return fmt::format("{}?share_key={}&hash={}", path, share_key.ToHex(), hash.ToHex());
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
    return paragraphs + "</p>\n";
}

std::string MakePage(const LocalBooruCache::Share& share, const std::string& style, const std::string& media) {
    const std::string name = EscapeHtml(share.name);
    return fmt::format(R"(<!DOCTYPE html>
<html>
<head>
<meta charset="utf-8">
<title>{title}</title>
<link rel="shortcut icon" href="tarvel.ico">
<link rel="stylesheet" href="style.css">
{style}</head>
<body>
<div class="timeout">This share {expires}.</div>
{heading}{text}<div class="media">
{media}</div>
<div class="footer"><a href="{product_page}">tarvel network</a></div>
</body>
</html>
)",
                       fmt::arg("title", name.empty() ? "tarvel network local booru share" : name),
                       fmt::arg("style", style), fmt::arg("expires", ConvertTimestampToPrettyExpires(share.timeout)),
                       fmt::arg("heading", name.empty() ? "" : fmt::format("<h3>{}</h3>\n", name)),
                       fmt::arg("text", share.text.empty() ? "" : MakeParagraphs(share.text)), fmt::arg("media", media),
                       fmt::arg("product_page", PRODUCT_PAGE));
}

std::string MakeSize(const MediaResult& file) {
    auto [width, height] = file.GetResolution();
    if (!width || !height) return "";
    return fmt::format(" width=\"{}\" height=\"{}\"", *width, *height);
}

}  // namespace

std::string MakeGalleryPage(const Bytes& share_key, const LocalBooruCache::Share& share,
                            std::pair<int, int> thumbnail_size) {
    std::string style = fmt::format("<style>.thumbnail_container {{ width: {}px; height: {}px; }}</style>\n",
                                    thumbnail_size.first, thumbnail_size.second);
    std::string media;
    for (const MediaResultPtr& file : share.media_results) {
        media += fmt::format(
            "<span class=\"thumbnail\"><span class=\"thumbnail_container\"><a href=\"{}\"><img "
            "src=\"{}\"></a></span></span>\n",
            MakeLink("page", share_key, file->GetHash()), MakeLink("thumbnail", share_key, file->GetHash()));
    }
    return MakePage(share, style, media);
}

std::string MakeFilePage(const Bytes& share_key, const LocalBooruCache::Share& share, const MediaResult& file) {
    const Mime mime = file.GetMime();
    const std::string source = MakeLink("file", share_key, file.GetHash());
    const std::string attributes = fmt::format("{} src=\"{}\"", MakeSize(file), source);
    const std::string link =
        fmt::format("<p><a href=\"{}\">link to {} file</a></p>\n", source, mime_string_lookup[mime]);
    std::string media;
    if (Contains(IMAGES, mime)) {
        media = fmt::format("<img{}>\n", attributes);
    } else if (Contains(VIDEO, mime)) {
        media = fmt::format("<video{} controls loop autoplay></video>\n{}", attributes, link);
    } else if (mime == APPLICATION_FLASH) {
        media = fmt::format("<embed{}>\n{}", attributes, link);
    } else {
        media = link;
    }
    return MakePage(share, "", media);
}

}  // namespace tarvel::client
