#pragma once

#include <optional>
#include <string>
#include <tuple>
#include <vector>

#include "client/core/display/Colour.h"
#include "client/core/tags/TagSet.h"
#include "foundation/base/serialisation/Serialisable.h"

namespace tarvel::client {

// How the short text over a thumbnail or a viewer is made of a file's tags, and its colours.
struct TagSummaryGenerator : public Serialisable<TagSummaryGenerator, SERIALISABLE_TYPE_TAG_SUMMARY_GENERATOR, 2> {
    struct Row {  // one group of tags
        std::string tag_namespace;
        std::string prefix;
        std::string separator;
        bool operator==(const Row&) const = default;
        JsonValue ToJson() const { return ToJsonList(tag_namespace, prefix, separator); }
        static Row FromJson(const JsonValue& value);
    };

    Colour background_colour{223, 227, 230, 255};
    Colour text_colour{1, 17, 26, 255};
    std::vector<Row> rows{{"creator", "", ", "}, {"series", "", ", "}, {"title", "", ", "}};
    std::string separator = " - ";  // between groups
    std::vector<std::string> example_tags;
    bool show = true;

    // Empty when not shown. The length counts characters.
    std::string GenerateSummary(const TagSet& tags, std::optional<size_t> max_length = std::nullopt) const;
    std::string GenerateExampleSummary() const;

    friend bool operator==(const TagSummaryGenerator& a, const TagSummaryGenerator& b);

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;
    std::pair<int, JsonValue> UpdateSerialisableInfo(int version, JsonValue old_info) override;
};

}  // namespace tarvel::client
