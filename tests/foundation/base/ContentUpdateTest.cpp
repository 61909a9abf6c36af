#include <unordered_set>

#include <gmock/gmock.h>

#include "foundation/base/model/ContentUpdate.h"

using namespace tarvel;
using namespace tarvel::client;

TEST(ContentUpdate, KnowsTheFilesThatItChanges) {
    const Hash a("a"), b("b");
    const std::pair<ContentUpdate, size_t> cases[] = {
        {{CONTENT_TYPE_FILES, CONTENT_UPDATE_ADD, FileRow{a, nullptr, 5, ""}}, 1},
        {{CONTENT_TYPE_FILES, CONTENT_UPDATE_ARCHIVE, Hashes{a, b}}, 2},
        {{CONTENT_TYPE_FILES, CONTENT_UPDATE_ADVANCED, AdvancedRow{"delete_deleted", Hashes{a}}}, 0},
        {{CONTENT_TYPE_DIRECTORIES, CONTENT_UPDATE_ADD, DirectoryRow{{a}, "name", ""}}, 0},
        {{CONTENT_TYPE_URLS, CONTENT_UPDATE_ADD, URLsRow{{"url"}, {a, b}}}, 2},
        {{CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_ADD, MappingRow{"tag", {a, b}}}, 2},
        {{CONTENT_TYPE_TAG_SIBLINGS, CONTENT_UPDATE_ADD, TagPairRow{"bad", "good"}}, 0},
        {{CONTENT_TYPE_RATINGS, CONTENT_UPDATE_ADD, RatingRow{0.5, {a}}}, 1},
        {{CONTENT_TYPE_NOTES, CONTENT_UPDATE_SET, NotesRow{"notes", b}}, 1},
        {{CONTENT_TYPE_FILE_VIEWING_STATS, CONTENT_UPDATE_ADD, ViewingStatsRow{a, 1, 2, 3, 4}}, 1},
        {{CONTENT_TYPE_FILE_VIEWING_STATS, CONTENT_UPDATE_ADVANCED, AdvancedRow{"clear", {}}}, 0},
    };
    for (const auto& [update, weight] : cases) {
        EXPECT_EQ(update.GetWeight(), weight) << content_type_string_lookup[update.GetDataType()];
    }
}

TEST(ContentUpdate, EqualityLeavesOutTheReason) {
    auto make = [](const char* tag, std::optional<std::string> reason) {
        return ContentUpdate(CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_PETITION, MappingRow{tag, {Hash("a")}}, reason);
    };
    std::unordered_set<ContentUpdate> updates = {make("x", "wrong"), make("x", std::nullopt), make("y", "wrong")};
    EXPECT_EQ(updates.size(), 2);
    EXPECT_EQ(make("x", std::nullopt).GetReason(), "No reason given.");
}
