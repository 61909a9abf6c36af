#pragma once

#include <array>
#include <string>
#include <vector>

#include "client/downloader/network/LookupNode.h"

namespace tarvel::client {

// A node of a file lookup script that follows the links which its formula finds, and gives each linked page to its
// children. Immutable once built.
class ParseNodeContentLink : public Serialisable<ParseNodeContentLink, SERIALISABLE_TYPE_PARSE_NODE_CONTENT_LINK, 1> {
public:
    explicit ParseNodeContentLink(std::string name = {}, ParseFormulaPtr formula = MakeDefaultParseFormula(),
                                  LookupNodes children = {})
        : name_(std::move(name)), formula_(std::move(formula)), children_(std::move(children)) {}

    // Waits for the network; a page that cannot be fetched is skipped. Throws CancelledException once the job key is
    // cancelled.
    ParseResults Parse(NetworkEngine& engine, JobKey& job_key, const std::string& text,
                       const std::string& referral_url) const;
    // The absolute URLs of the links. They are also added to the job key.
    std::vector<std::string> ParseURLs(JobKey& job_key, const std::string& text, const std::string& referral_url) const;

    const std::string& GetName() const { return name_; }
    ParsableContents GetParsableContent() const { return GetParsableContentOfNodes(children_); }
    std::array<std::string, 3> ToPrettyStrings() const;  // name, "link", a summary
    auto ToTuple() const { return std::tie(name_, formula_, children_); }

protected:
    JsonValue GetSerialisableInfo() const override { return ToJsonList(name_, formula_, children_); }
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override {
        ReadJsonList(info, name_, formula_, children_);
    }

private:
    std::string name_;
    ParseFormulaPtr formula_;
    LookupNodes children_;
};

}  // namespace tarvel::client
