#include "client/downloader/parsing/HtmlDocument.h"

#include <algorithm>

#include <fmt/format.h>
#include <fmt/ranges.h>

#include "client/downloader/parsing/GumboTree.h"
#include "foundation/base/TextLookup.h"
#include "foundation/base/text/Regex.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

constexpr std::string_view VOID_TAGS[] = {"area",  "base",  "basefont", "bgsound", "br",    "col",
                                          "embed", "frame", "hr",       "img",     "input", "keygen",
                                          "link",  "meta",  "param",    "source",  "track", "wbr"};

// Their content is not markup, so it is written without escapes.
constexpr std::string_view RAW_TEXT_TAGS[] = {"iframe", "noembed", "noframes", "plaintext", "script", "style", "xmp"};

bool IsMultiValued(std::string_view tag, std::string_view attribute) {
    constexpr std::pair<std::string_view, std::string_view> OF_ONE_TAG[] = {
        {"a", "rel"},      {"a", "rev"},      {"link", "rel"},       {"link", "rev"},
        {"area", "rel"},   {"td", "headers"}, {"th", "headers"},     {"form", "accept-charset"},
        {"output", "for"}, {"link", "sizes"}, {"iframe", "sandbox"}, {"object", "archive"}};
    return attribute == "class" || attribute == "accesskey" || Contains(OF_ONE_TAG, std::pair(tag, attribute));
}

std::vector<std::string_view> SplitValues(std::string_view text) {
    constexpr std::string_view SPACES = " \t\n\f\r";
    std::vector<std::string_view> values;
    for (size_t start = 0; (start = text.find_first_not_of(SPACES, start)) != std::string_view::npos;) {
        values.push_back(text.substr(start, text.find_first_of(SPACES, start) - start));
        start += values.back().size();
    }
    return values;
}

void AppendEscaped(std::string& out, std::string_view text, bool in_attribute) {
    for (char c : text) {
        if (c == '&') {
            out += "&amp;";
        } else if (c == '<') {
            out += "&lt;";
        } else if (c == '>') {
            out += "&gt;";
        } else if (c == '"' && in_attribute) {
            out += "&quot;";
        } else {
            out += c;
        }
    }
}

std::string GetName(const GumboElement& element) {
    if (element.tag != GUMBO_TAG_UNKNOWN) return gumbo_normalized_tagname(element.tag);

    // The source text of the tag may begin with end tags that the tokenizer dropped: "</><name …>".
    const GumboStringPiece& written = element.original_tag;
    std::string_view name(written.data ? written.data : "", written.length);
    while (name.starts_with("</>")) name.remove_prefix(3);
    if (name.starts_with('<')) name.remove_prefix(1);
    return ToLower(name.substr(0, name.find_first_of(" \t\n\f\r/>")));
}

// Feeds are XML, in which "<a/>" is a whole element. HTML ignores the slash, so all that follows would become part of
// that element. XHTML does not count: browsers read it as HTML.
bool IsXml(std::string_view document) {
    static const Regex start(R"((?is)^[^<\w]*<\?xml(?:[^<]|<\?|<!--.*?-->|<!doctype(?!\s+html))*+<(?!html[\s>])[a-z])");
    return start.IsIn(document);
}

std::string CloseEmptyElements(std::string_view xml) {
    static const Regex empty_element(
        fmt::format(R"re((?i)<(?!(?:{})[\s/])([a-z][^\s/<>]*+)((?:[^"'<>/]|"[^"]*+"|'[^']*+'|/(?!>))*+)/>)re",
                    fmt::join(VOID_TAGS, "|")));
    return empty_element.ReplaceAll(xml, R"(<\1\2></\1>)");
}

}  // namespace

HtmlDocument::HtmlDocument(std::string_view html) {
    std::string closed;
    if (IsXml(html)) html = closed = CloseEmptyElements(html);
    const GumboTree tree(html);
    const GumboDocument& document = tree.GetDocument().v.document;
    nodes_.push_back({.kind = Kind::DOCUMENT, .parent = ROOT, .text = {}});
    if (document.has_doctype)
        nodes_.push_back({.kind = Kind::DOCTYPE, .parent = ROOT, .end = 2, .text = document.name});

    struct OpenTag {
        Node node;
        const GumboVector* children;
        unsigned next_child = 0;
    };
    std::vector<OpenTag> open{{ROOT, &document.children}};
    while (!open.empty()) {
        OpenTag& parent = open.back();
        const auto node = static_cast<Node>(nodes_.size());
        if (parent.next_child == parent.children->length) {
            nodes_[parent.node].end = node;
            open.pop_back();
            continue;
        }
        const auto& child = *static_cast<const GumboNode*>(parent.children->data[parent.next_child++]);
        if (child.type != GUMBO_NODE_ELEMENT && child.type != GUMBO_NODE_TEMPLATE) {
            const Kind kind = child.type == GUMBO_NODE_COMMENT ? Kind::COMMENT : Kind::TEXT;
            nodes_.push_back({.kind = kind, .parent = parent.node, .end = node + 1, .text = child.v.text.text});
            continue;
        }
        const GumboElement& element = child.v.element;
        nodes_.push_back({.kind = Kind::TAG, .parent = parent.node, .text = GetName(element)});
        for (unsigned i = 0; i < element.attributes.length; ++i) {
            const auto& attribute = *static_cast<const GumboAttribute*>(element.attributes.data[i]);
            // In SVG, gumbo cuts the prefix off "xlink:href".
            const char* prefix = attribute.attr_namespace == GUMBO_ATTR_NAMESPACE_XLINK ? "xlink:" : "";
            nodes_.back().attributes.emplace_back(prefix + std::string(attribute.name), attribute.value);
        }
        open.push_back({node, &element.children});
    }

    auto next_text = static_cast<Node>(nodes_.size());
    for (Node node = next_text; node-- > 0;) {
        if (nodes_[node].kind == Kind::TEXT && !nodes_[node].text.empty()) next_text = node;
        nodes_[node].next_text = next_text;
    }
}

const std::string* HtmlDocument::FindAttribute(Node node, std::string_view name) const {
    for (const auto& [key, value] : nodes_[node].attributes) {
        if (key == name) return &value;
    }
    return nullptr;
}

std::optional<std::string> HtmlDocument::GetAttribute(Node node, std::string_view name) const {
    const std::string* value = FindAttribute(node, name);
    if (!value) return std::nullopt;
    return IsMultiValued(GetTagName(node), name) ? JoinTexts(SplitValues(*value), " ") : *value;
}

bool HtmlDocument::HasAttributeValue(Node node, std::string_view name, std::string_view value) const {
    const std::string* written = FindAttribute(node, name);
    if (!written) return false;
    if (*written == value) return true;
    if (!IsMultiValued(GetTagName(node), name)) return false;
    if (!HasText(*written, value.substr(0, value.find(' ')))) return false;  // the common case, without allocating
    const std::vector<std::string_view> values = SplitValues(*written);
    return Contains(values, value) || JoinTexts(values, " ") == value;
}

std::string_view HtmlDocument::GetFirstText(Node node) const {
    const Node text = nodes_[node].next_text;
    return text < nodes_[node].end ? nodes_[text].text : std::string_view();
}

std::string HtmlDocument::GetOuterHtml(Node top) const {
    std::string out;
    std::vector<Node> open;
    for (Node node = top;; ++node) {
        for (; !open.empty() && GetEnd(open.back()) == node; open.pop_back()) {
            out.append("</").append(nodes_[open.back()].text) += '>';
        }
        if (node == GetEnd(top)) return out;
        WriteStart(node, out);
        if (IsTag(node) && !Contains(VOID_TAGS, GetTagName(node))) open.push_back(node);
    }
}

void HtmlDocument::WriteStart(Node node, std::string& out) const {
    const NodeData& data = nodes_[node];
    switch (data.kind) {
        case Kind::DOCUMENT:
            break;
        case Kind::DOCTYPE:
            out += fmt::format("<!DOCTYPE {}>", data.text);
            break;
        case Kind::COMMENT:
            out += fmt::format("<!--{}-->", data.text);
            break;
        case Kind::TEXT:
            if (Contains(RAW_TEXT_TAGS, GetTagName(data.parent))) {
                out += data.text;
            } else {
                AppendEscaped(out, data.text, false);
            }
            break;
        case Kind::TAG:
            out.append("<").append(data.text);
            for (const auto& [name, value] : data.attributes) {
                out.append(" ").append(name).append("=\"");
                // A formula strips line breaks from this markup, which would join two classes that one separates.
                AppendEscaped(out, IsMultiValued(data.text, name) ? JoinTexts(SplitValues(value), " ") : value, true);
                out += '"';
            }
            out += Contains(VOID_TAGS, GetTagName(node)) ? "/>" : ">";
            break;
    }
}

}  // namespace tarvel::client
