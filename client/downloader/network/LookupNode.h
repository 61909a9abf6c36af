#pragma once

#include <memory>
#include <string>
#include <variant>
#include <vector>

#include "client/core/jobs/JobKey.h"
#include "client/downloader/parsing/ContentParser.h"

// What the root and the links of a file lookup script have in common.

namespace tarvel::client {

class NetworkEngine;
class ParseNodeContentLink;

// The progress of a lookup, on its job key.
inline constexpr JobVariable<std::string> script_status{"script_status"};
inline constexpr JobVariable<PopupGauge> script_gauge{"script_gauge"};

using LookupNode = std::variant<ContentParser, std::shared_ptr<const ParseNodeContentLink>>;
using LookupNodes = std::vector<LookupNode>;

// The results of all nodes for one page, or none when one of them vetoes it. Links wait for the network.
ParseResults ParseLookupNodes(const LookupNodes& nodes, NetworkEngine& engine, JobKey& job_key, const std::string& text,
                              const std::string& page_url);

ParsableContents GetParsableContentOfNodes(const LookupNodes& nodes);

}  // namespace tarvel::client

template <>
struct tarvel::JsonTraits<tarvel::client::LookupNode> {
    static JsonValue Write(const client::LookupNode& node);
    static client::LookupNode Read(const JsonValue& tuple);
};
