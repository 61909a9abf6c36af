#include "client/core/ClientConstants.h"
#include "client/core/Topics.h"
#include "client/media/db_actions/UndoActions.h"
#include "tests/support/LostCommits.h"
#include "tests/support/client/ClientDatabase.h"

namespace tarvel::client {
namespace {

class TagPairsTest : public ClientDatabase {
protected:
    void Change(const std::vector<ContentUpdate>& updates, const ServiceKey& service = DEFAULT_LOCAL_TAG_SERVICE_KEY) {
        db_->WriteSynchronous(
            action::content_updates,
            std::make_shared<const ServiceKeysToContentUpdates>(ServiceKeysToContentUpdates{{service, updates}}), true);
    }
    static ContentUpdate Sibling(ContentUpdateAction action, const char* bad, const char* good) {
        return {CONTENT_TYPE_TAG_SIBLINGS, action, TagPairRow{bad, good}};
    }
    static ContentUpdate Parent(ContentUpdateAction action, const char* child, const char* parent) {
        return {CONTENT_TYPE_TAG_PARENTS, action, TagPairRow{child, parent}};
    }
    StatusesToPairs GetSiblings() {
        return db_->Read(action::tag_siblings, DEFAULT_LOCAL_TAG_SERVICE_KEY)[DEFAULT_LOCAL_TAG_SERVICE_KEY];
    }
};

TEST_F(TagPairsTest, SiblingCanBeChangedInEitherOrder) {
    Change({Sibling(CONTENT_UPDATE_PEND, "a", "x"), Sibling(CONTENT_UPDATE_ADD, "a", "c")});
    EXPECT_EQ((StatusesToPairs{{CONTENT_STATUS_CURRENT, {{"a", "c"}}}}), GetSiblings());
    Change({Sibling(CONTENT_UPDATE_ADD, "a", "b"), Sibling(CONTENT_UPDATE_DELETE, "a", "c")});
    EXPECT_EQ((StatusesToPairs{{CONTENT_STATUS_CURRENT, {{"a", "b"}}}, {CONTENT_STATUS_DELETED, {{"a", "c"}}}}),
              GetSiblings());
    Change({Sibling(CONTENT_UPDATE_DELETE, "a", "b")});
    EXPECT_EQ((StatusesToPairs{{CONTENT_STATUS_DELETED, {{"a", "b"}}}}), GetSiblings());
    // The good tag does not count.
    Change({Sibling(CONTENT_UPDATE_PEND, "a", "d"), Sibling(CONTENT_UPDATE_RESCIND_PEND, "a", "other")});
    EXPECT_FALSE(GetSiblings().contains(CONTENT_STATUS_PENDING));
}

TEST_F(TagPairsTest, FilesGetAllParentsOfTheirTags) {
    AddFiles(1, 4);
    ServiceKey repository = AddService(TAG_REPOSITORY, "repository");
    Change({Sibling(CONTENT_UPDATE_ADD, "kitty", "cat"), Parent(CONTENT_UPDATE_ADD, "feline", "animal")}, repository);
    Change({{CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_ADD, MappingRow{"cat", {MakeHash(1)}}},
            {CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_ADD, MappingRow{"kitty", {MakeHash(2)}}},
            {CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_ADD, MappingRow{"feline", {MakeHash(2)}}},
            {CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_ADD, MappingRow{"dog", {MakeHash(3)}}}});
    Change({Parent(CONTENT_UPDATE_ADD, "cat", "feline")});
    const std::string count =
        "SELECT current_count FROM specific_ac_cache_1_5 CROSS JOIN local_tags_cache USING (tag_id) WHERE tag = ?;";
    EXPECT_EQ(2, Ask<int>(count, "feline"));
    EXPECT_EQ(2, Ask<int>(count, "animal"));
    Change({Parent(CONTENT_UPDATE_DELETE, "cat", "feline")});
    EXPECT_EQ(2, Ask<int>(count, "feline"));

    // A parent that a file gets brings its siblings' parents along, in whatever order the pairs come.
    Change({Sibling(CONTENT_UPDATE_ADD, "bird", "birds")});
    Change({{CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_ADD, MappingRow{"owl", {MakeHash(4)}}}});
    Change({Parent(CONTENT_UPDATE_ADD, "bird", "flies"), Parent(CONTENT_UPDATE_ADD, "owl", "birds")});
    EXPECT_EQ(1, Ask<int>(count, "flies"));
}

TEST_F(TagPairsTest, SuggestionsCountASiblingThatWaitsForUpload) {
    AddFiles(1, 2);
    const ServiceKey repository = AddService(TAG_REPOSITORY, "repository");
    Change({{CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_ADD, MappingRow{"cat", {MakeHash(1)}}},
            {CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_ADD, MappingRow{"kitty", {MakeHash(2)}}}});
    const auto suggest = [this] {
        std::set<std::string> tags;
        for (const Predicate& predicate : db_->Read(action::autocomplete_predicates, {.search_text = "kitty*"})) {
            tags.insert(predicate.GetValue<std::string>());
        }
        return tags;
    };
    EXPECT_EQ(suggest(), std::set<std::string>{"kitty"});
    Change({Sibling(CONTENT_UPDATE_PEND, "kitty", "cat")}, repository);
    EXPECT_EQ(suggest(), (std::set<std::string>{"cat", "kitty"}));
    Change({Sibling(CONTENT_UPDATE_RESCIND_PEND, "kitty", "cat")}, repository);
    EXPECT_EQ(suggest(), std::set<std::string>{"kitty"});
}

// Each change is asked for two files. The first of them has the tag already, which the window did not know.
TEST_F(TagPairsTest, UndoLimitsItselfToWhatTheChangeOfATagDid) {
    AddFiles(1, 2);
    const ServiceKey repository = AddService(TAG_REPOSITORY, "repository");
    const Hashes first{MakeHash(1)}, second{MakeHash(2)}, both{MakeHash(1), MakeHash(2)};
    const struct {
        ServiceKey service;
        ContentUpdateAction before, change, undo;
        Hashes undone;
    } cases[] = {
        {DEFAULT_LOCAL_TAG_SERVICE_KEY, CONTENT_UPDATE_ADD, CONTENT_UPDATE_ADD, CONTENT_UPDATE_DELETE, second},
        {DEFAULT_LOCAL_TAG_SERVICE_KEY, CONTENT_UPDATE_ADD, CONTENT_UPDATE_DELETE, CONTENT_UPDATE_ADD, first},
        {repository, CONTENT_UPDATE_PEND, CONTENT_UPDATE_PEND, CONTENT_UPDATE_RESCIND_PEND, second},
        {repository, CONTENT_UPDATE_PEND, CONTENT_UPDATE_RESCIND_PEND, CONTENT_UPDATE_PEND, first},
        {repository, CONTENT_UPDATE_PETITION, CONTENT_UPDATE_PETITION, CONTENT_UPDATE_RESCIND_PETITION, second},
    };
    for (const auto& [service, before, change, undo, undone] : cases) {
        const std::string tag = fmt::format("{} {}", int(before), int(change));
        const auto make = [&](ContentUpdateAction action) {
            return ServiceKeysToContentUpdates{{service, {{CONTENT_TYPE_MAPPINGS, action, MappingRow{tag, both}}}}};
        };
        Change({{CONTENT_TYPE_MAPPINGS, before, MappingRow{tag, first}}}, service);
        const auto inverse = std::make_shared<InverseUpdates>(InverseUpdates{make(undo)});
        db_->WriteSynchronous(action::undoable_content_updates,
                              std::make_shared<const ServiceKeysToContentUpdates>(make(change)), inverse);
        const std::vector<ContentUpdate>& limited = inverse->updates.at(service);
        EXPECT_EQ(undone, limited.front().GetRow<MappingRow>().hashes) << undo;

        const ContentUpdate* const shared = limited.data();  // by windows, while the database does it again
        test::LoseCommits(1);
        db_->CommitChanges();
        EXPECT_EQ(shared, limited.data());
    }
}

TEST_F(TagPairsTest, CensorshipIsReplacedWhole) {
    std::vector<TagCensorshipRule> rules = {{DEFAULT_LOCAL_TAG_SERVICE_KEY, false, {"series:", "a"}}};
    db_->WriteSynchronous(action::write_tag_censorship, rules);
    EXPECT_EQ(rules, db_->Read(action::tag_censorship, std::nullopt));
    EXPECT_EQ((std::vector<TagCensorshipRule>{{COMBINED_TAG_SERVICE_KEY, true, {}}}),
              db_->Read(action::tag_censorship, COMBINED_TAG_SERVICE_KEY));
}

TEST_F(TagPairsTest, RatingsNotesAndViews) {
    ServiceKey stars = AddService(LOCAL_RATING_NUMERICAL, "stars");
    AddFiles(1, 2);
    db_->Read(action::service_info, stars);
    Change({{CONTENT_TYPE_RATINGS, CONTENT_UPDATE_ADD, RatingRow{0.5, {MakeHash(1), MakeHash(2)}}},
            {CONTENT_TYPE_RATINGS, CONTENT_UPDATE_ADD, RatingRow{std::nullopt, {MakeHash(1)}}}},
           stars);
    EXPECT_EQ(1, db_->Read(action::service_info, stars)[SERVICE_INFO_NUM_FILES]);
    Change({{CONTENT_TYPE_NOTES, CONTENT_UPDATE_SET, NotesRow{"a note", MakeHash(1)}}}, LOCAL_NOTES_SERVICE_KEY);
    EXPECT_EQ("a note", db_->Read(action::file_notes, MakeHash(1)));
    Change({{CONTENT_TYPE_NOTES, CONTENT_UPDATE_SET, NotesRow{"", MakeHash(1)}}}, LOCAL_NOTES_SERVICE_KEY);
    EXPECT_EQ(0, Ask<int>("SELECT count(*) FROM file_notes;"));
    for (int i = 0; i < 2; ++i) {
        Change({{CONTENT_TYPE_FILE_VIEWING_STATS, CONTENT_UPDATE_ADD, ViewingStatsRow{MakeHash(1), 1, 2, 3, 4}}},
               LOCAL_FILE_SERVICE_KEY);
    }
    EXPECT_EQ((JsonList{6, 8, 2, 4}), db_->Read(action::library_stats)["total_viewtime"]);
}

}  // namespace
}  // namespace tarvel::client
