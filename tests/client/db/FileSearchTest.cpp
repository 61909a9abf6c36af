#include <algorithm>

#include "client/core/jobs/JobKey.h"
#include "client/core/options/MediaSort.h"
#include "client/core/tag_rules/TagSearch.h"
#include "client/db/search/HashIds.h"
#include "client/media/db_actions/SearchActions.h"
#include "tests/client/db/RandomLibrary.h"
#include "tests/support/Dice.h"
#include "tests/support/client/FileStore.h"

namespace tarvel::client {

class FileSearches : public RandomLibrary {
protected:
    std::vector<HashId> Find(const FileSearchContext& context) {
        FileQuery query;
        query.context = std::make_shared<const FileSearchContext>(context);
        return db_->Read(action::file_query_ids, query);
    }
};

// By a clock that stands, as two searches for the same age are compared.
class RandomSearches : private StoppedClock, public FileSearches {};

std::string Describe(const FileSearchContext& context) {
    std::string text = context.GetFileServiceKey().str() + " / " + context.GetTagServiceKey().str() +
                       (context.IncludeCurrentTags() ? " current" : "") +
                       (context.IncludePendingTags() ? " pending" : "");
    for (const Predicate& predicate : context.GetPredicates()) text += "; " + predicate.ToString();
    return text;
}

TEST_F(RandomSearches, FindWhatTheRecordsOfTheFilesSay) {
    Fill(1 + test::GetRunSeed());
    size_t found_something = 0;
    for (int i = 0; i < 600; ++i) {
        FileSearchContext context = MakeSearch();
        std::vector<HashId> expected = FindPlainly(context);
        ASSERT_EQ(expected, Find(context)) << "search " << i << ": " << Describe(context);
        found_something += !expected.empty();
    }
    EXPECT_GT(found_something, 150u);
}

TEST_F(RandomSearches, ConditionsOfOneKindHoldTogether) {
    Fill(2 + test::GetRunSeed());
    for (int i = 0; i < 500; ++i) {
        const Predicate first = MakePredicate();
        Predicate second = MakePredicate();
        while (second.GetType() != first.GetType()) second = MakePredicate();
        const auto find = [this](const Predicates& predicates) {
            return Find(FileSearchContext(COMBINED_LOCAL_FILE_SERVICE_KEY, COMBINED_TAG_SERVICE_KEY, predicates));
        };
        ASSERT_EQ(find({first, second}), Intersect(find({first}), find({second})))
            << first.ToString() << "; " << second.ToString();
    }
}

// Whoever types a name of a tag that files have is offered it, and finds as many files as its row says.
TEST_F(RandomSearches, FindWhatTheListOfTagsCounts) {
    Fill(5 + test::GetRunSeed());
    for (const ServiceKey& tags : {COMBINED_TAG_SERVICE_KEY, DEFAULT_LOCAL_TAG_SERVICE_KEY, tag_repository_}) {
        for (const std::string& name : GetNames()) {
            const auto find = [&](const Predicate& tag) {
                return Find(FileSearchContext(LOCAL_FILE_SERVICE_KEY, tags, {tag})).size();
            };
            const Predicates offered = FilterPredicatesBySearchText(
                tags, ConvertEntryTextToSearchText(name).search_text,
                db_->Read(action::autocomplete_predicates, {.tag_service_key = tags,
                                                            .file_service_key = LOCAL_FILE_SERVICE_KEY,
                                                            .search_text = name,
                                                            .exact_match = true,
                                                            .typed_tag = name,
                                                            .add_namespaceless = true,
                                                            .collapse_siblings = true}),
                client_.siblings);
            EXPECT_EQ(offered.empty(), find(Predicate(PREDICATE_TYPE_TAG, name)) == 0) << name;
            for (const Predicate& tag : offered) {
                const int64_t least = std::max(tag.GetCurrentCount().minimum, tag.GetPendingCount().minimum);
                EXPECT_GE(static_cast<int64_t>(find(tag)), least) << name << " offers " << tag.ToString();
            }
        }
    }
}

TEST_F(FileSearches, ALimitKeepsSomeOfTheFiles) {
    AddFiles(1, 50);
    FileSearchContext everything(LOCAL_FILE_SERVICE_KEY);
    FileSearchContext ten = everything;
    ten.SetPredicates({Predicate(PREDICATE_TYPE_SYSTEM_LIMIT, int64_t{10})});
    std::vector<HashId> all = Find(everything);
    ASSERT_EQ(50u, all.size());

    std::set<HashId> chosen;
    for (int i = 0; i < 100; ++i) {
        std::vector<HashId> some = Find(ten);
        EXPECT_EQ(10u, std::set<HashId>(some.begin(), some.end()).size());
        chosen.insert(some.begin(), some.end());
    }
    EXPECT_EQ(50u, chosen.size());  // not always the same ones

    // The newest first. What is not in "my files" has no place in this order.
    Execute("DELETE FROM current_files WHERE service_id = 2 AND hash_id = " + std::to_string(all[49]) + ";");
    FileQuery query;
    ten.SetFileServiceKey(COMBINED_LOCAL_FILE_SERVICE_KEY);
    query.context = std::make_shared<const FileSearchContext>(ten);
    query.sort_by = std::make_shared<const MediaSort>(SORT_FILES_BY_IMPORT_TIME, SORT_DESC);
    EXPECT_EQ(std::vector(all.rbegin() + 1, all.rbegin() + 11), db_->Read(action::file_query_ids, query));
}

// The general limit is for the whole search. A random choice for each member would lose files that match.
TEST_F(FileSearches, TheGeneralLimitDoesNotTouchTheMembersOfAnOr) {
    std::vector<HashId> ids = AddFiles(1, 50);
    client_.GetOptions().SetNoneableInteger("forced_search_limit", 5);
    Predicate any = Predicate::Or({Predicate(PREDICATE_TYPE_SYSTEM_SIZE, UnitTest{Comparison::EQUAL, 1000, 1}),
                                   Predicate(PREDICATE_TYPE_SYSTEM_SIZE, UnitTest{Comparison::EQUAL, 7, 1})});
    HashTest one{{MakeHash(33)}, "sha256"};
    FileSearchContext context(LOCAL_FILE_SERVICE_KEY, COMBINED_TAG_SERVICE_KEY,
                              {any, Predicate(PREDICATE_TYPE_SYSTEM_HASH, one)});
    EXPECT_EQ(std::vector{ids[32]}, Find(context));
    context.SetPredicates({any});
    EXPECT_EQ(5u, Find(context).size());
}

TEST_F(FileSearches, ACancelledSearchFindsNothing) {
    AddFiles(1, 5);
    FileQuery query;
    query.context = std::make_shared<const FileSearchContext>(LOCAL_FILE_SERVICE_KEY);
    query.job_key = std::make_shared<JobKey>(JobKeyOptions{.cancellable = true});
    EXPECT_EQ(5u, db_->Read(action::file_query_ids, query).size());
    query.job_key->Cancel();
    EXPECT_TRUE(db_->Read(action::file_query_ids, query).empty());
}

TEST_F(FileSearches, WhatComesFromOutsideIsRefusedOrFails) {
    AddFiles(1, 1);
    FileSearchContext context(LOCAL_FILE_SERVICE_KEY);
    context.SetPredicates({Predicate(PREDICATE_TYPE_SYSTEM_HASH, HashTest{{MakeHash(1)}, "md5 IS NULL OR sha1"})});
    EXPECT_THROW(Find(context), DBException);
    Run([](TestDB& db) {
        db.db_.Execute("INSERT INTO url_map VALUES (1, ?);", db.definitions_.GetURLId("https://site.example/1"));
    });
    context.SetPredicates({Predicate(PREDICATE_TYPE_SYSTEM_KNOWN_URLS, KnownURLsTest{true, "regex", "(unclosed", ""})});
    EXPECT_THROW(Find(context), DBException);
}

}  // namespace tarvel::client
