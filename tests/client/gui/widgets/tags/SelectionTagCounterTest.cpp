#include <random>

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "client/core/tag_rules/TagSiblings.h"
#include "client/gui/widgets/tags/SelectionTagCounter.h"

namespace tarvel::client {
namespace {

class NoSiblings : public TagSiblings {
public:
    uint64_t GetGeneration() const override { return 0; }
    std::string CollapseTag(const ServiceKey&, std::string_view tag) const override { return std::string(tag); }
    StatusesToTags CollapseStatusesToTags(const ServiceKey&, const StatusesToTags& tags) const override { return tags; }
    std::vector<std::string> GetAllSiblings(const ServiceKey&, std::string_view tag) const override {
        return {std::string(tag)};
    }
};

// Whatever changes from call to call, the rows are those that a new counter makes.
TEST(SelectionTagCounterTest, RandomChangesGiveTheRowsOfAFreshCount) {
    const NoSiblings siblings;
    const ServiceKey service_key("service");
    std::mt19937 random(1);
    const auto below = [&](size_t end) { return std::uniform_int_distribution<size_t>(0, end - 1)(random); };
    const auto make_file = [&] {
        StatusesToTags tags;
        for (int i = 0; i < 20; ++i) tags.tags[below(4)].insert(TagText(fmt::format("tag {}", below(60))));
        return std::make_shared<const TagsManager>(ServiceKeysToStatusesToTags{{service_key, tags}}, nullptr);
    };
    const auto get_texts = [](const SelectionTagCounter::Rows& rows) {
        std::vector<std::string> texts;
        for (size_t row = 0; row < rows.tags.size(); ++row)
            texts.push_back(fmt::format("{}{}", rows.tags[row].GetText(), GetStatusCountsText(rows.counts[row], true)));
        return texts;
    };

    SelectionTagCounter counter(siblings);
    SelectionTagCounter::Settings settings{.tag_service_key = service_key, .show = {true, true, false, true}};
    std::vector<TagsManager::Ptr> files;
    for (int step = 0; step < 300; ++step) {
        switch (below(6)) {
            case 0:
                for (size_t i = 0; i < below(50); ++i) files.push_back(make_file());
                break;
            case 1:
                std::ranges::shuffle(files, random);
                files.resize(files.size() - files.size() / 3);
                break;
            case 2:
                settings.sort = std::array{SORT_BY_LEXICOGRAPHIC_ASC, SORT_BY_INCIDENCE_DESC,
                                           SORT_BY_INCIDENCE_NAMESPACE_ASC}[below(3)];
                break;
            default: {  // as when the user changes a tag of many files
                const ContentUpdate update(CONTENT_TYPE_MAPPINGS, below(2) ? CONTENT_UPDATE_ADD : CONTENT_UPDATE_DELETE,
                                           MappingRow{fmt::format("tag {}", below(60)), {}});
                for (TagsManager::Ptr& file : files) {
                    if (below(4)) file = TagsManager::ProcessContentUpdate(file, service_key, update);
                }
            }
        }
        ASSERT_EQ(get_texts(*counter.Count(files, settings)),
                  get_texts(*SelectionTagCounter(siblings).Count(files, settings)))
            << "step " << step;
    }
}

}  // namespace
}  // namespace tarvel::client
