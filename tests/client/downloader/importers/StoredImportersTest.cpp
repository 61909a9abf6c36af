#include "client/core/import_options/TagImportOptions.h"
#include "client/downloader/importers/MultipleGalleryImport.h"
#include "client/downloader/importers/Subscription.h"
#include "foundation/base/text/Text.h"
#include "tests/support/downloader/ImporterTest.h"

namespace tarvel::client {
namespace {

class StoredImporters : public ImporterTest {
protected:
    // Replaces the upper-case names of nested objects by their tuples.
    std::string Expand(std::string text) const {
        const std::pair<std::string_view, std::string> objects[] = {
            {"QUEUE", R"([8, 8, [26, 1, [[57, 3, [0, "/a", 1, 2, null, 0, "", null, NOTAGS, [], [], []]]]]])"},
            {"NOFILES", "[8, 8, [26, 1, []]]"},
            {"LOG", "[67, 1, [26, 1, []]]"},
            {"NOTAGS", ServiceKeysToTags().DumpToString()},
            {"FIO", options_.GetDefaultFileImportOptions("loud")->DumpToString()},
            {"TIO", TagImportOptions().DumpToString()},
            {"DEFAULT", MakeDefaultKindTagImportOptions()->DumpToString()},
            {"CHECKER", options_.GetDefaultWatcherCheckerOptions()->DumpToString()},
            {"BOORU", fmt::format(R"([5, 1, [{}, "my booru"]])", static_cast<int>(SITE_TYPE_BOORU))},
            {"NOW", std::to_string(GetNow())}};
        for (const auto& [name, tuple] : objects) {
            for (size_t at = text.find(name); at != std::string::npos; at = text.find(name, at + tuple.size())) {
                text.replace(at, name.size(), tuple);
            }
        }
        return text;
    }
};

TEST_F(StoredImporters, FirstVersionsBecomeTheCurrentOnes) {
    const std::pair<const char*, const char*> cases[] = {
        {R"([57, 1, [1, "http://a/b", 1, 2, 3, 4, "note", ["http://u"], ["tag"], [["md5", "00ff"]]]])",
         R"([57, 3, [1, "http://a/b", 1, 2, 3, 4, "note", null, NOTAGS, ["http://u"], ["tag"], [["md5", "00ff"]]]])"},
        {R"([8, 1, [["/a", {"status": 0, "added_timestamp": 1, "last_modified_timestamp": 2, "note": ""}]]])", "QUEUE"},
        {R"([66, 1, ["http://a/b", false, 1, 2, 4, "note", null]])",
         R"([66, 2, ["http://a/b", false, NOTAGS, 1, 2, 4, "note", null]])"},
        {R"([9, 1, [QUEUE, FIO, {"/a": {"aa": ["tag"]}}, true, false]])",
         R"([9, 2, [[8, 8, [26, 1, [[57, 3, [0, "/a", 1, 2, null, 0, "", null, [77, 1, [["aa", ["tag"]]]], [], [], []]]]]],
                    FIO, true, false]])"},
        {R"([19, "f", 1, ["/p", [1], FIO, [[1, 2], [2, 1], [3, 1], [4, 0]], [[1, "/to"]], 60, false, "tag", QUEUE, 5, true]])",
         R"([19, "f", 6, ["/p", [1], FIO, TIO, [], [[1, 2], [2, 1], [3, 1], [4, 0]], [[1, "/to"]], 60, false, QUEUE, 5,
                          true, false, true, false, false]])"},
        {R"([18, 1, [["http://a"], QUEUE, FIO, true, false, true]])",
         R"([18, 5, [[], LOG, QUEUE, FIO, "all files linked by images in page", true, true]])"},
        {"[28, 1, [QUEUE, FIO, true]]", "[28, 3, [LOG, QUEUE, FIO, DEFAULT, true]]"},
        {R"([64, 1, [26, 1, [[17, 1, ["http://a/b", QUEUE, {}, {}, FIO, TIO, 3, 60, 9, true]]]]])",
         R"([64, 2, [[26, 1, [[17, 7, ["http://a/b", LOG, QUEUE, NOTAGS, [52, 1, [8, 300, 86400, [1, 86400]]], FIO, TIO, 9,
                     true, true, 0, "unknown subject", 0, "", NOW]]]], null, CHECKER, FIO, DEFAULT]])"},
        {R"([68, 1, ["aa", 1, "cat", BOORU, 2, 3, 4, null, true, false, FIO, TIO, LOG, QUEUE, 5, "why"]])",
         R"([68, 2, ["aa", 1, "cat", "my booru", 2, 3, 4, null, true, false, FIO, TIO, LOG, QUEUE, 5, "why"]])"},
        {R"([54, 1, ["cat", true, 1, 2, false, 1, QUEUE]])",
         R"([54, 3, ["cat", null, true, 1, 2, false, 1, LOG, QUEUE, TIO]])"},
    };
    for (const auto& [old_form, new_form] : cases) {
        const std::string expected = DumpJson(ParseJson(Expand(new_form)));
        EXPECT_EQ(expected, CreateFromString(Expand(old_form))->DumpToString());
        EXPECT_EQ(expected, CreateFromString(expected)->DumpToString());
    }
    EXPECT_THROW(CreateFromString(R"([3, "short", 3, [1, 2]])"), SerialisationException);
}

// These two get random keys.
TEST_F(StoredImporters, OldGalleryPagesAndSubscriptionsKeepTheirQueues) {
    auto page = CreateFromString<MultipleGalleryImport>(
        Expand("[20, 1, [BOORU, [], null, [], true, 50, false, false, FIO, TIO, QUEUE]]"));
    EXPECT_EQ("my booru", page->GetGUGKeyAndName().second);
    GalleryImportPtr import = Reload(*page)->GetGalleryImports().at(0);
    EXPECT_EQ("queue brought from old page", import->GetQueryText());
    EXPECT_TRUE(import->FilesPaused() && import->GalleryPaused() && import->GetFileLimit() == 50);
    EXPECT_EQ(1u, import->GetFileSeedCache()->size());

    auto subscription = CreateFromString<Subscription>(
        Expand(R"([3, "s", 1, [BOORU, [], "cat", 1000, true, null, 50, true, FIO, TIO, 30, 0, QUEUE]])"));
    const std::string expected = fmt::format(
        R"([3, "s", 10, [["{}", "my booru"], [[54, 3, ["cat", null, false, 30, 325, false, 0, LOG, QUEUE, TIO]]],
            [52, 1, [5, 200, 10000, [1, 10000]]], 1000, 50, true, FIO, TIO, 0, "", true, true, false, null, true]])",
        subscription->GetGUGKeyAndName().first.ToHex());
    EXPECT_EQ(DumpJson(ParseJson(Expand(expected))), subscription->DumpToString());
}

}  // namespace
}  // namespace tarvel::client
