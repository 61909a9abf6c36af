#include <gmock/gmock.h>

#include "client/core/services/KnownServices.h"
#include "client/media/RegisterMediaObjects.h"
#include "client/media/search/FileSearchContext.h"
#include "client/media/search/Predicate.h"
#include "foundation/base/serialisation/RegisterBaseObjects.h"
#include "tests/support/TestClock.h"
#include "tests/support/client/FakeServices.h"

namespace tarvel::client {
namespace {

using enum Comparison;
using testing::ElementsAre;

const ServiceKey STARS{"stars"};
const ServiceKey LIKES{"likes"};
const ServiceKey FILES{"files"};
const Hash HASH{"\x01\xff"};

struct Services : test::FakeServices {
    Services()
        : FakeServices({{STARS, LOCAL_RATING_NUMERICAL, "stars", 5, false},
                        {LIKES, LOCAL_RATING_LIKE, "likes"},
                        {FILES, FILE_REPOSITORY, "files"}}) {}
};

class PredicateTest : public testing::Test {
protected:
    PredicateTest() {
        RegisterBaseObjects();
        RegisterMediaObjects();
    }
};

// Every kind of value: how it reads, and that it is stored whole.
TEST_F(PredicateTest, TextsAndStoredForms) {
    struct Case {
        Predicate predicate;
        const char* text;
    };
    const Case cases[] = {
        {Predicate(PREDICATE_TYPE_TAG, "creator:a", false, {1200, 1300}, {2, {}}), "-creator:a (1,200-1,300) (+2)"},
        {Predicate(PREDICATE_TYPE_PARENT, "a"), "    a"},
        {Predicate(PREDICATE_TYPE_NAMESPACE, "creator", false), "-creator:*anything*"},
        {Predicate(PREDICATE_TYPE_WILDCARD, "a*"), "a* (wildcard search)"},
        {Predicate(PREDICATE_TYPE_LABEL, "hello"), "hello"},
        {Predicate(PREDICATE_TYPE_SYSTEM_NUM_TAGS), "system:number of tags"},
        {Predicate(PREDICATE_TYPE_SYSTEM_NOT_LOCAL), "system:not local"},
        {Predicate(PREDICATE_TYPE_SYSTEM_LIMIT, 5000), "system:limit is 5,000"},
        {Predicate(PREDICATE_TYPE_SYSTEM_WIDTH, NumberTest{ABOUT, 1920}), "system:width ≈ 1,920"},
        {Predicate(PREDICATE_TYPE_SYSTEM_DURATION, NumberTest{MORE, 90000}), "system:duration > 1 minute 30 seconds"},
        {Predicate(PREDICATE_TYPE_SYSTEM_SIZE, UnitTest{LESS, 200, 1024}), "system:filesize < 200KB"},
        {Predicate(PREDICATE_TYPE_SYSTEM_NUM_PIXELS, UnitTest{MORE, 2, 1000000}), "system:num_pixels > 2 megapixels"},
        {Predicate(PREDICATE_TYPE_SYSTEM_AGE, AgeTest{LESS, 0, 0, 7, 0}), "system:time imported: since 7 days ago"},
        {Predicate(PREDICATE_TYPE_SYSTEM_AGE, DateTest{ABOUT, 2019, 9, 8}),
         "system:time imported: a month either side of 2019/09/08"},
        {Predicate(PREDICATE_TYPE_SYSTEM_RATIO, RatioTest{WIDER, 16, 9}), "system:ratio wider than 16:9"},
        {Predicate(PREDICATE_TYPE_SYSTEM_HASH, HashTest{{HASH}, "md5"}), "system:md5 hash is 01ff"},
        {Predicate(PREDICATE_TYPE_SYSTEM_HASH, HashTest{{HASH, HASH}, "md5"}), "system:md5 hash is in 2 hashes"},
        {Predicate(PREDICATE_TYPE_SYSTEM_MIME, Mimes{IMAGE_JPEG, VIDEO_WEBM}),
         "system:filetype is image/jpg, video/webm"},
        {Predicate(PREDICATE_TYPE_SYSTEM_MIME, Mimes{AUDIO.begin(), AUDIO.end()}), "system:filetype is audio"},
        {Predicate(PREDICATE_TYPE_SYSTEM_RATING, RatingTest{MORE, 0.5, STARS}), "system:rating for stars > 3/5"},
        {Predicate(PREDICATE_TYPE_SYSTEM_RATING, RatingTest{EQUAL, 1.0, LIKES}), "system:rating for likes = like"},
        {Predicate(PREDICATE_TYPE_SYSTEM_RATING, RatingTest{EQUAL, "rated", LIKES}), "system:rating for likes = rated"},
        {Predicate(PREDICATE_TYPE_SYSTEM_RATING, RatingTest{EQUAL, 1.0, HASH}),
         "system:unknown rating service system predicate"},
        {Predicate(PREDICATE_TYPE_SYSTEM_SIMILAR_TO, SimilarToTest{{HASH}, 4}),
         "system:similar to 1 file using max hamming of 4"},
        {Predicate(PREDICATE_TYPE_SYSTEM_FILE_SERVICE, FileServiceTest{false, CONTENT_STATUS_PENDING, FILES}),
         "system:is not pending to files"},
        {Predicate(PREDICATE_TYPE_SYSTEM_FILE_RELATIONSHIPS_COUNT, RelationshipCountTest{MORE, 2, DUPLICATE_ALTERNATE}),
         "system:num file relationships - has more than 2 alternates"},
        {Predicate(PREDICATE_TYPE_SYSTEM_FILE_RELATIONSHIPS_KING, false),
         "system:is not the best quality file of its duplicate group"},
        {Predicate(PREDICATE_TYPE_SYSTEM_HAS_AUDIO, true), "system:has audio"},
        {Predicate(PREDICATE_TYPE_SYSTEM_TAG_AS_NUMBER, TagAsNumberTest{"page", LESS, 10}), "system:page less than 10"},
        {Predicate(PREDICATE_TYPE_SYSTEM_KNOWN_URLS, KnownURLsTest{true, "regex", "a.b", "has a.b"}), "system:has a.b"},
        {Predicate(PREDICATE_TYPE_SYSTEM_KNOWN_URLS, KnownURLsTest{true, "url_class", "[50, 1, []]", "has x"}),
         "system:has x"},
        {Predicate(PREDICATE_TYPE_SYSTEM_FILE_VIEWING_STATS, ViewingStatsTest{"views", {"media", "preview"}, MORE, 10}),
         "system:all views>10"},
        {Predicate::Or({Predicate(PREDICATE_TYPE_TAG, "a"), Predicate(PREDICATE_TYPE_SYSTEM_INBOX)}),
         "a OR system:inbox"},
    };
    Services services;
    Predicate::TextContext context;
    context.services = &services;
    for (const Case& c : cases) {
        EXPECT_EQ(c.predicate.ToString(context), c.text);
        auto read = CreateFromString<Predicate>(c.predicate.DumpToString());
        EXPECT_EQ(*read, c.predicate) << c.text;
        EXPECT_EQ(std::hash<Predicate>{}(*read), std::hash<Predicate>{}(c.predicate));
        EXPECT_EQ(read->GetCount(), 0);
    }

    context.or_under_construction = true;
    using Pair = std::pair<std::string, std::string>;
    EXPECT_THAT(
        cases[std::size(cases) - 1].predicate.GetTextsAndNamespaces(context),
        ElementsAre(Pair("OR: ", "system"), Pair("a", ""), Pair(" OR ", "system"), Pair("system:inbox", "system")));
}

// Libraries hold these texts.
TEST_F(PredicateTest, ComparisonsAreStoredAsTexts) {
    const std::pair<Predicate, const char*> cases[] = {
        {Predicate(PREDICATE_TYPE_SYSTEM_WIDTH, NumberTest{ABOUT, 1920}), R"([14, 3, [13, ["\u2248", 1920], true]])"},
        {Predicate(PREDICATE_TYPE_SYSTEM_SIZE, UnitTest{LESS, 200, 1024}), R"([14, 3, [10, ["<", 200, 1024], true]])"},
        {Predicate(PREDICATE_TYPE_SYSTEM_AGE, AgeTest{MORE, 0, 0, 7, 0}),
         R"([14, 3, [11, [">", "delta", [0, 0, 7, 0]], true]])"},
        {Predicate(PREDICATE_TYPE_SYSTEM_AGE, DateTest{EQUAL, 2019, 9, 8}),
         R"([14, 3, [11, ["=", "date", [2019, 9, 8]], true]])"},
        {Predicate(PREDICATE_TYPE_SYSTEM_RATIO, RatioTest{WIDER, 16, 9}),
         R"([14, 3, [15, ["wider than", 16, 9], true]])"},
        {Predicate(PREDICATE_TYPE_SYSTEM_RATIO, RatioTest{TALLER, 16, 9}),
         R"([14, 3, [15, ["taller than", 16, 9], true]])"},
        {Predicate(PREDICATE_TYPE_SYSTEM_FILE_VIEWING_STATS, ViewingStatsTest{"views", {"media"}, MORE, 10}),
         R"([14, 3, [29, ["views", ["media"], ">", 10], true]])"},
    };
    for (const auto& [predicate, stored] : cases) {
        EXPECT_EQ(predicate.DumpToString(), stored);
        EXPECT_EQ(*CreateFromString<Predicate>(stored), predicate) << stored;
    }
    EXPECT_THROW(CreateFromString<Predicate>(R"([14, 3, [13, ["!", 1920], true]])"), SerialisationException);
}

TEST_F(PredicateTest, OlderStoredForms) {
    auto read = [](const char* text) { return *CreateFromString<Predicate>(text); };
    EXPECT_EQ(read(R"([14, 1, [11, ["<", 1, 2, 3, 4], true]])"),
              Predicate(PREDICATE_TYPE_SYSTEM_AGE, AgeTest{LESS, 1, 2, 3, 4}));
    EXPECT_EQ(read(R"([14, 2, [19, ["01ff", 4], true]])"),
              Predicate(PREDICATE_TYPE_SYSTEM_SIMILAR_TO, SimilarToTest{{HASH}, 4}));
    EXPECT_EQ(read(R"([14, 3, [17, 1, true]])"), Predicate(PREDICATE_TYPE_SYSTEM_MIME, Mimes{IMAGE_JPEG}));
    EXPECT_EQ(read(R"([14, 3, [18, ["=", 1, "6c696b6573"], true]])"),
              Predicate(PREDICATE_TYPE_SYSTEM_RATING, RatingTest{EQUAL, 1.0, LIKES}));
    EXPECT_THROW(read(R"([14, 3, [8, "many", true]])"), SerialisationException);
    EXPECT_THROW(read(R"([14, 3, [0, null, true]])"), SerialisationException);
}

TEST_F(PredicateTest, CountsAndCopies) {
    Predicate a(PREDICATE_TYPE_TAG, "creator:a", true, {10, {}}, {});
    Predicate b(PREDICATE_TYPE_TAG, "creator:a", true, {4, 6}, {3, {}});
    EXPECT_EQ(a, b);
    a.AddCounts(b);
    EXPECT_EQ(a.GetCurrentCount(), (PredicateCount{10, 16}));
    EXPECT_EQ(a.GetPendingCount(), (PredicateCount{3, {}}));
    EXPECT_EQ(a.GetUnnamespacedCopy(), Predicate(PREDICATE_TYPE_TAG, "a"));
    EXPECT_EQ(a.GetInverseCopy(), Predicate(PREDICATE_TYPE_TAG, "creator:a", false));
    EXPECT_EQ(Predicate(PREDICATE_TYPE_SYSTEM_INBOX).GetInverseCopy(), Predicate(PREDICATE_TYPE_SYSTEM_ARCHIVE));
    EXPECT_EQ(Predicate(PREDICATE_TYPE_SYSTEM_SIZE, UnitTest{LESS, 1, 1}).GetInverseCopy(), std::nullopt);
}

TEST_F(PredicateTest, Merging) {
    auto tag = [](const char* text, int64_t count) { return Predicate(PREDICATE_TYPE_TAG, text, true, {count, {}}); };
    auto list = [](const Predicates& predicates) {
        std::string result;
        for (const Predicate& predicate : predicates) {
            const PredicateCount& count = predicate.GetCurrentCount();
            result +=
                predicate.GetValue<std::string>() + " " + std::to_string(count.maximum.value_or(count.minimum)) + ",";
        }
        return result;
    };
    const Predicates given = {tag("x:a", 1), tag("b", 5), tag("x:a", 2), tag("y:a", 4), tag("y:b", 6), tag("z:c", 0)};
    EXPECT_EQ(list(MergePredicates(given)), "x:a 3,b 5,y:a 4,y:b 6,z:c 0,");
    EXPECT_EQ(list(MergePredicates(given, true)), "x:a 3,b 11,y:a 4,y:b 6,z:c 0,a 7,");
    EXPECT_EQ(list(MergePredicates({tag("x:re:zero", 1), tag("y:re:zero", 2)}, true)), "x:re:zero 1,y:re:zero 2,");
}

RangeTest<int64_t> Between(std::optional<int64_t> minimum, std::optional<int64_t> maximum) {
    return {minimum, std::nullopt, maximum};
}

TEST_F(PredicateTest, DigestOfSystemPredicates) {
    test::TestClock clock(1'600'000'000);
    auto digest = [](PredicateType type, PredicateValue value) {
        return FileSystemPredicates({Predicate(type, std::move(value))});
    };
    auto about = [&](PredicateType type, int64_t value) { return digest(type, NumberTest{ABOUT, value}); };
    EXPECT_EQ(about(PREDICATE_TYPE_SYSTEM_WIDTH, 0).width, (RangeTest<int64_t>{{}, 0, {}}));
    EXPECT_EQ(about(PREDICATE_TYPE_SYSTEM_NUM_TAGS, 0).num_tags, (RangeTest<int64_t>{{}, 0, {}}));
    EXPECT_EQ(about(PREDICATE_TYPE_SYSTEM_WIDTH, 1).width, Between(0, 2));
    EXPECT_EQ(about(PREDICATE_TYPE_SYSTEM_WIDTH, 5).width, Between(4, 6));
    EXPECT_EQ(about(PREDICATE_TYPE_SYSTEM_DURATION, 100).duration, Between(85, 114));
    EXPECT_EQ(digest(PREDICATE_TYPE_SYSTEM_SIZE, UnitTest{ABOUT, 0, 1024}).size, Between(0, 0));
    EXPECT_EQ(digest(PREDICATE_TYPE_SYSTEM_SIZE, UnitTest{LESS, 2, 1024}).size, Between({}, 2048));
    auto page = digest(PREDICATE_TYPE_SYSTEM_TAG_AS_NUMBER, TagAsNumberTest{"page", ABOUT, 5});
    EXPECT_THAT(page.tag_numbers, ElementsAre(TagNumberTest{"page", Between(4, 6)}));
    page = digest(PREDICATE_TYPE_SYSTEM_TAG_AS_NUMBER, TagAsNumberTest{"page", ABOUT, -100});
    EXPECT_THAT(page.tag_numbers, ElementsAre(TagNumberTest{"page", Between(-114, -85)}));

    constexpr int64_t most = std::numeric_limits<int64_t>::max();
    EXPECT_GT(digest(PREDICATE_TYPE_SYSTEM_SIZE, UnitTest{ABOUT, most, 1073741824}).size.maximum, int64_t{1} << 50);

    constexpr int64_t now = 1'600'000'000, day = 86400;
    EXPECT_EQ(digest(PREDICATE_TYPE_SYSTEM_AGE, AgeTest{LESS, 0, 0, 1, 0}).timestamp, Between(now - day, {}));
    EXPECT_EQ(digest(PREDICATE_TYPE_SYSTEM_AGE, AgeTest{MORE, 1, 1, 0, 0}).timestamp, Between({}, now - 390 * day));
    auto that_day = digest(PREDICATE_TYPE_SYSTEM_AGE, DateTest{EQUAL, 2020, 9, 13}).timestamp;
    EXPECT_EQ(*that_day.maximum - *that_day.minimum, day);

    // All conditions of one kind hold.
    const auto width = [](Comparison op, int64_t value) {
        return Predicate(PREDICATE_TYPE_SYSTEM_WIDTH, NumberTest{op, value});
    };
    const auto type = [](Mimes mimes) { return Predicate(PREDICATE_TYPE_SYSTEM_MIME, std::move(mimes)); };
    const Predicate ratio(PREDICATE_TYPE_SYSTEM_RATIO, RatioTest{WIDER, 2, 1});
    FileSystemPredicates narrowed({width(MORE, 1000), width(LESS, 5000), width(MORE, 90), width(LESS, 7000),
                                   type({IMAGE_JPEG, IMAGE_PNG}), type({IMAGE_PNG, IMAGE_GIF}), width(EQUAL, 3),
                                   width(EQUAL, 4), Predicate(PREDICATE_TYPE_SYSTEM_RATIO, RatioTest{TALLER, 3, 1}),
                                   ratio});
    EXPECT_EQ(narrowed.width, (RangeTest<int64_t>{1000, 3, 5000}));
    EXPECT_EQ(narrowed.mimes, Mimes{IMAGE_PNG});
    EXPECT_EQ(narrowed.further, (Predicates{width(EQUAL, 4), ratio}));

    FileSystemPredicates limits({Predicate(PREDICATE_TYPE_SYSTEM_LIMIT, 100),
                                 Predicate(PREDICATE_TYPE_SYSTEM_LIMIT, 50),
                                 Predicate(PREDICATE_TYPE_SYSTEM_LIMIT, 70)});
    EXPECT_EQ(limits.GetLimit(10), 50);
    EXPECT_EQ(FileSystemPredicates().GetLimit(10), 10);
}

TEST_F(PredicateTest, SearchContext) {
    FileSearchContext context(
        FILES, HASH,
        {Predicate(PREDICATE_TYPE_TAG, "b"), Predicate(PREDICATE_TYPE_TAG, "a"),
         Predicate(PREDICATE_TYPE_NAMESPACE, "n", false), Predicate(PREDICATE_TYPE_WILDCARD, "w*"),
         Predicate::Or({Predicate(PREDICATE_TYPE_TAG, "c")}), Predicate(PREDICATE_TYPE_SYSTEM_INBOX)});
    context.SetComplete();
    auto read = CreateFromString<FileSearchContext>(context.DumpToString());
    EXPECT_EQ(read->GetPredicates(), context.GetPredicates());
    EXPECT_THAT(read->GetTagsToInclude(), ElementsAre("b", "a"));
    EXPECT_THAT(read->GetNamespacesToExclude(), ElementsAre("n"));
    EXPECT_THAT(read->GetWildcardsToInclude(), ElementsAre("w*"));
    EXPECT_THAT(read->GetORPredicates(), ElementsAre(Predicates{Predicate(PREDICATE_TYPE_TAG, "c")}));
    EXPECT_TRUE(read->GetSystemPredicates().inbox);
    EXPECT_TRUE(read->IsComplete());
    EXPECT_FALSE(read->IsJustSystemEverything());

    auto services = std::make_shared<Services>();
    SetServicesOfStoredObjects(services);
    read = CreateFromString<FileSearchContext>(context.DumpToString());
    EXPECT_EQ(read->GetFileServiceKey(), FILES);
    EXPECT_EQ(read->GetTagServiceKey(), COMBINED_TAG_SERVICE_KEY);

    auto old =
        CreateFromString<FileSearchContext>(R"([15, 1, ["66", "74", false, false, [[14, 1, [4, null, true]]], true]])");
    EXPECT_TRUE(old->IncludeCurrentTags());
    EXPECT_FALSE(old->IncludePendingTags());
    EXPECT_TRUE(old->IsJustSystemEverything());
}

}  // namespace
}  // namespace tarvel::client
