#include "client/downloader/network/LookupNode.h"

#include <algorithm>

#include "client/downloader/network/ParseNodeContentLink.h"

namespace tarvel::client {

using LinkPtr = std::shared_ptr<const ParseNodeContentLink>;

ParseResults ParseLookupNodes(const LookupNodes& nodes, NetworkEngine& engine, JobKey& job_key, const std::string& text,
                              const std::string& page_url) {
    ParseResults results;
    try {
        for (const LookupNode& node : nodes) {
            const auto* parser = std::get_if<ContentParser>(&node);
            std::ranges::move(
                parser ? parser->Parse({}, text) : std::get<LinkPtr>(node)->Parse(engine, job_key, text, page_url),
                std::back_inserter(results));
        }
    } catch (const CancelledException&) {
        throw;
    } catch (const VetoException&) {
        return {};
    }
    return results;
}

ParsableContents GetParsableContentOfNodes(const LookupNodes& nodes) {
    ParsableContents contents;
    for (const LookupNode& node : nodes) {
        const auto* parser = std::get_if<ContentParser>(&node);
        MergeParsableContent(contents,
                             parser ? parser->GetParsableContent() : std::get<LinkPtr>(node)->GetParsableContent());
    }
    return contents;
}

}  // namespace tarvel::client

namespace tarvel {

JsonValue JsonTraits<client::LookupNode>::Write(const client::LookupNode& node) {
    return std::visit([](const auto& held) { return ToJson(held); }, node);
}

client::LookupNode JsonTraits<client::LookupNode>::Read(const JsonValue& tuple) {
    if (FromJson<int>(At(tuple, 0)) == SERIALISABLE_TYPE_CONTENT_PARSER) return FromJson<client::ContentParser>(tuple);
    return FromJson<client::LinkPtr>(tuple);
}

}  // namespace tarvel
