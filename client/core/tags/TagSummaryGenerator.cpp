#include "client/core/tags/TagSummaryGenerator.h"

#include <map>

#include "foundation/base/text/Tags.h"

namespace tarvel::client {

TagSummaryGenerator::Row TagSummaryGenerator::Row::FromJson(const JsonValue& value) {
    Row row;
    ReadJsonList(value, row.tag_namespace, row.prefix, row.separator);
    return row;
}

std::string TagSummaryGenerator::GenerateSummary(const TagSet& tags, std::optional<size_t> max_length) const {
    if (!show) return "";
    std::map<std::string, std::vector<std::string>> groups;
    for (const Row& row : rows) groups[row.tag_namespace];
    for (const TagText& tag : tags) {
        auto [tag_namespace, subtag] = SplitTag(tag);
        if (auto group = groups.find(tag_namespace); group != groups.end()) group->second.push_back(std::move(subtag));
    }
    std::string summary;
    for (const Row& row : rows) {
        const std::vector<std::string>& group = groups[row.tag_namespace];
        if (group.empty()) continue;
        if (!summary.empty()) summary += separator;
        summary += row.prefix;
        const std::string* between = nullptr;
        for (const std::string& subtag : CollapseMultipleSortedNumericTagsToMinMax(SortNumericTags(group))) {
            if (between) summary += *between;
            summary += subtag;
            between = &row.separator;
        }
    }
    if (max_length) summary = CutToCodePoints(summary, *max_length);
    return summary;
}

std::string TagSummaryGenerator::GenerateExampleSummary() const {
    if (!show) return "not showing";
    std::vector<TagText> tags;
    for (const std::string& tag : example_tags) tags.emplace_back(tag);
    return GenerateSummary(TagSet(std::move(tags)));
}

bool operator==(const TagSummaryGenerator& a, const TagSummaryGenerator& b) {
    auto fields = [](const TagSummaryGenerator& g) {
        return std::tie(g.background_colour, g.text_colour, g.rows, g.separator, g.example_tags, g.show);
    };
    return fields(a) == fields(b);
}

JsonValue TagSummaryGenerator::GetSerialisableInfo() const {
    return ToJsonList(background_colour, text_colour, rows, separator, example_tags, show);
}

void TagSummaryGenerator::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    ReadJsonList(info, background_colour, text_colour, rows, separator, example_tags, show);
}

std::pair<int, JsonValue> TagSummaryGenerator::UpdateSerialisableInfo(int, JsonValue old_info) {
    JsonValue old_rows, old_separator, old_example_tags;
    ReadJsonList(old_info, old_rows, old_separator, old_example_tags);
    TagSummaryGenerator defaults;
    return {2, ToJsonList(defaults.background_colour, defaults.text_colour, old_rows, old_separator, old_example_tags,
                          true)};
}

}  // namespace tarvel::client
