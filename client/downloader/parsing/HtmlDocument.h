#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace tarvel::client {

// The tag tree of an HTML page, built as a browser builds it. Immutable, so threads may share it.
//
// Nodes are numbered in document order, which makes the descendants of a node the range (node, GetEnd(node)). Nothing
// here recurses, however deeply a page nests its tags.
class HtmlDocument {
public:
    using Node = uint32_t;
    static constexpr Node ROOT = 0;  // the document node, above <html>

    // Throws ParseException for a page that would take unreasonable time or memory.
    explicit HtmlDocument(std::string_view html);

    Node GetEnd(Node node) const { return nodes_[node].end; }
    Node GetParent(Node node) const { return nodes_[node].parent; }  // the root is its own parent
    bool IsTag(Node node) const { return nodes_[node].kind == Kind::TAG; }
    std::string_view GetTagName(Node node) const { return IsTag(node) ? nodes_[node].text : std::string_view(); }

    // The values of a multi-valued attribute, such as "class", are joined by single spaces.
    std::optional<std::string> GetAttribute(Node node, std::string_view name) const;
    // For a multi-valued attribute, `value` may be one of its values or all of them.
    bool HasAttributeValue(Node node, std::string_view name, std::string_view value) const;

    // The first text among the node's descendants; empty when there is none.
    std::string_view GetFirstText(Node node) const;
    std::string GetOuterHtml(Node node) const;

private:
    enum class Kind : uint8_t { DOCUMENT, DOCTYPE, TAG, TEXT, COMMENT };

    struct NodeData {
        Kind kind;
        Node parent;
        Node end = 0;
        Node next_text = 0;  // the first text node from this one on
        std::string text;    // a tag's name
        std::vector<std::pair<std::string, std::string>> attributes = {};
    };

    const std::string* FindAttribute(Node node, std::string_view name) const;
    void WriteStart(Node node, std::string& out) const;

    std::vector<NodeData> nodes_;
};

}  // namespace tarvel::client
