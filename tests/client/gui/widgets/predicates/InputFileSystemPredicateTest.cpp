#include <fmt/format.h>
#include <wx/calctrl.h>
#include <wx/spinctrl.h>

#include "client/controller/Controller.h"
#include "client/gui/widgets/inputs/RatingControls.h"
#include "client/gui/widgets/predicates/FleshOutPredicates.h"
#include "client/gui/widgets/predicates/InputFileSystemPredicate.h"
#include "client/gui/widgets/predicates/PanelPredicateSystem.h"
#include "client/gui/widgets/predicates/PredicateRules.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "client/media/db_actions/SearchActions.h"
#include "client/media/search/FileSearchContext.h"
#include "foundation/base/text/Regex.h"
#include "tests/support/gui/WindowTest.h"

namespace tarvel::client {
namespace {

using enum Comparison;
using namespace test;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

class InputFileSystemPredicateTest : public WindowTest {
protected:
    // Opens the dialog, runs the steps on one row, and presses Enter there.
    Predicates Enter(PredicateType type, size_t row, const std::function<void(wxWindow&)>& steps = {}) {
        OnNextDialog([&](wxDialog& dialog) {
            auto& panel = Find<PanelPredicateSystem>(dialog, row);
            if (steps) steps(panel);
            if (row == 0) Screenshot(dialog, fmt::format("predicate {}", static_cast<int>(type)));
            PressKey(*panel.GetFocusControl(), WXK_RETURN);
        });
        return FleshOutPredicates(main_frame(), context(), {Predicate(type)});
    }
};

TEST_F(InputFileSystemPredicateTest, EveryRowGivesAPredicateThatCanBeStoredAndSearched) {
    const Hash hash = client().ImportPicture(1);
    auto type_hash = [&](wxWindow& row) { Find<wxTextCtrl>(row).SetValue(hash.ToHex()); };
    struct Case {
        PredicateType type;
        size_t row;
        PredicateValue expected;
        std::function<void(wxWindow&)> steps = {};
    };
    const Case cases[] = {
        {PREDICATE_TYPE_SYSTEM_AGE, 0, AgeTest{LESS, 0, 0, 7, 0}},
        {PREDICATE_TYPE_SYSTEM_AGE, 1, DateTest{MORE, 2019, 12, 31},
         [](wxWindow& row) { Find<wxCalendarCtrlBase>(row).SetDate(wxDateTime(31, wxDateTime::Dec, 2019)); }},
        {PREDICATE_TYPE_SYSTEM_DIMENSIONS, 0, NumberTest{EQUAL, 1080}},
        {PREDICATE_TYPE_SYSTEM_DIMENSIONS, 2, RatioTest{WIDER, 16, 9}, [](wxWindow& row) { Click(row, "wider than"); }},
        {PREDICATE_TYPE_SYSTEM_DIMENSIONS, 3, UnitTest{ABOUT, 2, 1000000}},
        {PREDICATE_TYPE_SYSTEM_DURATION, 0, NumberTest{MORE, 3000},
         [](wxWindow& row) { Find<wxSpinCtrl>(row).SetValue(3); }},
        {PREDICATE_TYPE_SYSTEM_FILE_SERVICE, 0, FileServiceTest{true, CONTENT_STATUS_CURRENT, TRASH_SERVICE_KEY},
         [](wxWindow& row) { Click(row, "trash"); }},
        {PREDICATE_TYPE_SYSTEM_KNOWN_URLS, 0, MakeExactURLTest(true, "a.example"),
         [](wxWindow& row) { Find<wxTextCtrl>(row).SetValue("a.example"); }},
        {PREDICATE_TYPE_SYSTEM_HAS_AUDIO, 0, true},
        {PREDICATE_TYPE_SYSTEM_HASH, 0, HashTest{{hash}, "sha256"}, type_hash},
        {PREDICATE_TYPE_SYSTEM_LIMIT, 0, int64_t{600}},
        {PREDICATE_TYPE_SYSTEM_SIMILAR_TO, 0, SimilarToTest{{hash}, 5}, type_hash},
        {PREDICATE_TYPE_SYSTEM_SIZE, 0, UnitTest{LESS, 200, 1024}},
        {PREDICATE_TYPE_SYSTEM_TAG_AS_NUMBER, 0, TagAsNumberTest{"page", MORE, 0}},
        {PREDICATE_TYPE_SYSTEM_FILE_RELATIONSHIPS, 0, RelationshipCountTest{MORE, 0, DUPLICATE_MEMBER}},
        {PREDICATE_TYPE_SYSTEM_FILE_RELATIONSHIPS, 1, true},
        {PREDICATE_TYPE_SYSTEM_FILE_VIEWING_STATS, 0, ViewingStatsTest{"views", {"media"}, MORE, 10}},
        {PREDICATE_TYPE_SYSTEM_FILE_VIEWING_STATS, 1, ViewingStatsTest{"viewtime", {"media"}, MORE, 600},
         [](wxWindow& row) { Click(row, "media viewtime"); }},
    };
    for (const Case& test_case : cases) {
        const Predicates predicates = Enter(test_case.type, test_case.row, test_case.steps);
        ASSERT_EQ(predicates.size(), 1) << test_case.type;
        const Predicate& predicate = predicates.front();
        EXPECT_TRUE(predicate.GetValue() == test_case.expected) << predicate.ToString();
        EXPECT_TRUE(*CreateFromString<Predicate>(predicate.DumpToString()) == predicate) << predicate.ToString();
        FileQuery query;
        query.context =
            std::make_shared<FileSearchContext>(LOCAL_FILE_SERVICE_KEY, COMBINED_TAG_SERVICE_KEY, predicates);
        context().db().Read(action::file_query_ids, query);
    }
    EXPECT_THAT(Enter(PREDICATE_TYPE_SYSTEM_MIME, 0).at(0).GetValue<Mimes>(), testing::Contains(IMAGE_PNG));
}

TEST_F(InputFileSystemPredicateTest, ARowWithoutAUsableValueKeepsTheDialogOpen) {
    OnNextDialog([](wxDialog& dialog) {
        Click(dialog, "OK");
        RunPostedCalls();
        EXPECT_THAT(TakeMessageBoxes(), ElementsAre(HasSubstr("is not a valid sha256 hash")));
        EXPECT_TRUE(dialog.IsModal());
        PressKey(dialog, WXK_ESCAPE);
    });
    EXPECT_THAT(FleshOutPredicates(main_frame(), context(),
                                   {Predicate(PREDICATE_TYPE_SYSTEM_HASH), Predicate(PREDICATE_TYPE_SYSTEM_UNTAGGED),
                                    Predicate(PREDICATE_TYPE_LABEL, std::string("loading"))}),
                ElementsAre(Predicate(PREDICATE_TYPE_SYSTEM_NUM_TAGS, NumberTest{EQUAL, 0})));
}

TEST_F(InputFileSystemPredicateTest, EachRatingThatIsSetMakesAPredicate) {
    const ServiceKey likes("likes"), stars("stars");
    auto services = context().services().GetServices();
    services.push_back(GenerateService(likes, LOCAL_RATING_LIKE, "likes"));
    services.push_back(GenerateService(stars, LOCAL_RATING_NUMERICAL, "stars"));
    client().controller().SetServices(services);
    Settle();

    EXPECT_THAT(Enter(PREDICATE_TYPE_SYSTEM_RATING, 0), IsEmpty());
    EXPECT_THAT(Enter(PREDICATE_TYPE_SYSTEM_RATING, 0,
                      [](wxWindow& row) {
                          Click(Find<wxCheckBox>(row, 3));
                          SendMouseEvent(Find<RatingLikeDialog>(row), wxEVT_RIGHT_DOWN, {5, 5});
                      }),
                ElementsAre(Predicate(PREDICATE_TYPE_SYSTEM_RATING, RatingTest{EQUAL, 0.0, likes}),
                            Predicate(PREDICATE_TYPE_SYSTEM_RATING, RatingTest{EQUAL, "not rated", stars})));
}

TEST(PredicateRules, HashesAreCleanedOrRefused) {
    const std::string hex = "00112233445566778899aabbccddeeff";
    EXPECT_THAT(ParseHashes("\xEF\xBB\xBF" + hex + "\n\n 00112233-44556677-8899AABB-CCDDEEFF \n", "md5"),
                ElementsAre(Bytes::FromHex(hex)));
    for (const std::string& text : {std::string(" \n"), hex + "0", hex + "\nxyz"}) {
        EXPECT_THROW(ParseHashes(text, "md5"), VetoException) << text;
    }
    EXPECT_THROW(ParseHashes(hex, "sha1"), VetoException);
}

TEST(PredicateRules, URLPatternsFindOnlyWhatWasTyped) {
    const Regex exact(MakeExactURLTest(true, "https://a.example/post?id=1").rule);
    EXPECT_TRUE(exact.IsIn("https://a.example/post?id=1"));
    EXPECT_FALSE(exact.IsIn("https://a.example/post?id=12"));

    const KnownURLsTest domain = MakeDomainTest(false, "a.example");
    EXPECT_EQ(domain.description, "does not have a url with domain: a.example");
    EXPECT_TRUE(Regex(domain.rule).IsIn("http://www2.a.example/x"));
    EXPECT_FALSE(Regex(domain.rule).IsIn("http://a-example/x"));
    for (const char* unusable : {"(", ""}) EXPECT_THROW(MakeURLRegexTest(true, unusable), VetoException);
}

}  // namespace
}  // namespace tarvel::client
