// The managers of tag rules with the real database, which they follow and which asks them.

#include <gmock/gmock.h>

#include "client/core/ClientConstants.h"
#include "client/core/services/ServicesManager.h"
#include "client/core/tag_rules/TagCensorshipManager.h"
#include "client/core/tag_rules/TagParentsManager.h"
#include "client/core/tag_rules/TagSiblingsManager.h"
#include "client/media/db_actions/FileActions.h"
#include "client/media/db_actions/SearchActions.h"
#include "client/media/db_actions/UndoActions.h"
#include "client/media/search/FileSearchContext.h"
#include "foundation/runtime/threads/JobSchedulers.h"
#include "tests/support/TestClock.h"
#include "tests/support/WaitFor.h"
#include "tests/support/client/ClientDatabase.h"

namespace tarvel::client {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

struct StandingClock {
    test::TestClock clock_;  // made before the database's thread
};

class TagManagersTest : protected StandingClock, public ClientDatabase {
protected:
    TagManagersTest() {
        client_.siblings = siblings_.get();
        client_.censorship = censorship_.get();
        services_->Refresh(*db_);
        siblings_->Refresh(*db_);
        parents_->Refresh(*db_);
        censorship_->Refresh(*db_);
    }
    ~TagManagersTest() override {
        Close();
        schedulers_.Shutdown();
    }

    void Change(ContentType type, ContentUpdateAction action, const ContentUpdateRow& row) {
        ServiceKeysToContentUpdates updates{{DEFAULT_LOCAL_TAG_SERVICE_KEY, {ContentUpdate(type, action, row)}}};
        db_->WriteSynchronous(action::content_updates, std::make_shared<const ServiceKeysToContentUpdates>(updates),
                              true);
        publisher_.Process();
    }

    JobSchedulers schedulers_{workers_};
    std::shared_ptr<ServicesManager> services_ = std::make_shared<ServicesManager>(publisher_);
    std::shared_ptr<TagSiblingsManager> siblings_ =
        std::make_shared<TagSiblingsManager>(publisher_, schedulers_, *services_);
    std::shared_ptr<TagParentsManager> parents_ =
        std::make_shared<TagParentsManager>(publisher_, schedulers_, *siblings_);
    std::shared_ptr<TagCensorshipManager> censorship_ = std::make_shared<TagCensorshipManager>(publisher_, *siblings_);
};

TEST_F(TagManagersTest, FollowTheDatabase) {
    Change(CONTENT_TYPE_TAG_SIBLINGS, CONTENT_UPDATE_ADD, TagPairRow{"old", "new"});
    Change(CONTENT_TYPE_TAG_PARENTS, CONTENT_UPDATE_ADD, TagPairRow{"child", "old"});
    parents_->RefreshIfDirty();
    EXPECT_EQ(siblings_->CollapseTag(COMBINED_TAG_SERVICE_KEY, "old"), "new");
    EXPECT_THAT(parents_->GetParents(COMBINED_TAG_SERVICE_KEY, "child"), ElementsAre(TagText("new")));

    Change(CONTENT_TYPE_TAG_SIBLINGS, CONTENT_UPDATE_DELETE, TagPairRow{"old", "new"});
    parents_->RefreshIfDirty();
    EXPECT_THAT(parents_->GetParents(DEFAULT_LOCAL_TAG_SERVICE_KEY, "child"), ElementsAre(TagText("old")));
    Change(CONTENT_TYPE_TAG_PARENTS, CONTENT_UPDATE_DELETE, TagPairRow{"child", "old"});
    parents_->RefreshIfDirty();
    EXPECT_THAT(parents_->GetParents(DEFAULT_LOCAL_TAG_SERVICE_KEY, "child"), IsEmpty());

    db_->WriteSynchronous(action::write_tag_censorship, {{DEFAULT_LOCAL_TAG_SERVICE_KEY, true, {"old"}}});
    publisher_.Process();
    EXPECT_FALSE(censorship_->TagOK(DEFAULT_LOCAL_TAG_SERVICE_KEY, "old"));
}

// Whoever has given a tag a parent tags the next file a moment later.
TEST_F(TagManagersTest, WhatTheUserEditsHoldsAtOnce) {
    schedulers_.Start();
    const ServiceKey& tags = DEFAULT_LOCAL_TAG_SERVICE_KEY;
    auto wait_for_parents = [&](const std::vector<TagText>& expected) {
        return test::WaitFor([&] {
            publisher_.Process();
            clock_.Advance(0.0001);  // which never comes to the delay of other changes
            return parents_->GetParents(tags, "samus") == expected;
        });
    };
    auto updates = std::make_shared<const ServiceKeysToContentUpdates>(ServiceKeysToContentUpdates{
        {tags,
         {{CONTENT_TYPE_TAG_SIBLINGS, CONTENT_UPDATE_ADD, TagPairRow{"old", "samus"}},
          {CONTENT_TYPE_TAG_PARENTS, CONTENT_UPDATE_ADD, TagPairRow{"old", "series:metroid"}}}}});
    db_->WriteSynchronous(action::undoable_content_updates, updates, std::make_shared<InverseUpdates>());
    EXPECT_TRUE(wait_for_parents({TagText("series:metroid")}));
    EXPECT_EQ(siblings_->CollapseTag(tags, "old"), "samus");

    db_->WriteSynchronous(action::write_tag_censorship, {{tags, true, {"series:"}}});
    EXPECT_TRUE(wait_for_parents({}));
    db_->WriteSynchronous(action::write_tag_censorship, {});
    EXPECT_TRUE(wait_for_parents({TagText("series:metroid")}));
}

TEST_F(TagManagersTest, ATagThatIsShownAsAHiddenOneIsHidden) {
    AddFiles(1, 1);
    for (const char* tag : {"old", "other"}) {
        Change(CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_ADD, MappingRow{tag, {MakeHash(1)}});
    }
    auto get_tags = [&] {
        const auto media = db_->Read(action::media_results, {MakeHash(1)}, false).at(0);
        return media->GetTagsManager()->GetCurrent(DEFAULT_LOCAL_TAG_SERVICE_KEY);
    };
    db_->WriteSynchronous(action::write_tag_censorship, {{COMBINED_TAG_SERVICE_KEY, true, {"new"}}});
    publisher_.Process();
    EXPECT_EQ(get_tags(), TagSet({"old", "other"}));

    Change(CONTENT_TYPE_TAG_SIBLINGS, CONTENT_UPDATE_ADD, TagPairRow{"old", "new"});
    siblings_->RefreshIfDirty();
    publisher_.Process();  // the records in use follow
    EXPECT_EQ(get_tags(), TagSet({"other"}));
}

TEST_F(TagManagersTest, AreAskedBySearchesAndSuggestions) {
    const ServiceKey& tags = DEFAULT_LOCAL_TAG_SERVICE_KEY;
    const std::vector<HashId> ids = AddFiles(1, 3);
    Change(CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_ADD, MappingRow{"old", {MakeHash(1)}});
    Change(CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_ADD, MappingRow{"series:new", {MakeHash(2)}});
    Change(CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_ADD, MappingRow{"oldest", {MakeHash(1), MakeHash(3)}});
    Change(CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_ADD, MappingRow{"sea", {MakeHash(1)}});
    Change(CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_ADD, MappingRow{"creator:old", {MakeHash(3)}});
    Change(CONTENT_TYPE_TAG_SIBLINGS, CONTENT_UPDATE_ADD, TagPairRow{"old", "series:new"});
    parents_->RefreshIfDirty();
    db_->WriteSynchronous(action::write_tag_censorship, {{tags, true, {"oldest"}}});
    publisher_.Process();

    auto find = [&](const std::string& tag, bool inclusive, PredicateType type = PREDICATE_TYPE_TAG) {
        FileQuery query;
        query.context = std::make_shared<const FileSearchContext>(LOCAL_FILE_SERVICE_KEY, COMBINED_TAG_SERVICE_KEY,
                                                                  Predicates{Predicate(type, tag, inclusive)});
        return db_->Read(action::file_query_ids, query);
    };
    EXPECT_THAT(find("old", true), ElementsAre(ids[0], ids[1], ids[2]));
    EXPECT_THAT(find("new", true), ElementsAre(ids[0], ids[1]));
    EXPECT_THAT(find("series:new", false), ElementsAre(ids[2]));  // the sibling "old" is not "creator:old"
    EXPECT_THAT(find("series", true, PREDICATE_TYPE_NAMESPACE), ElementsAre(ids[0], ids[1]));
    EXPECT_THAT(find("series", false, PREDICATE_TYPE_NAMESPACE), ElementsAre(ids[2]));
    for (const char* wildcard : {"ne*", "*ries:n*w"}) {
        EXPECT_THAT(find(wildcard, true, PREDICATE_TYPE_WILDCARD), ElementsAre(ids[0], ids[1])) << wildcard;
    }
    EXPECT_THAT(find("other:ne*", true, PREDICATE_TYPE_WILDCARD), IsEmpty());

    auto shown = [](const std::string& text) {
        return testing::ResultOf([](const Predicate& predicate) { return predicate.ToString(); }, text);
    };
    EXPECT_THAT(db_->Read(action::autocomplete_predicates, {.search_text = "old*", .collapse_siblings = true}),
                UnorderedElementsAre(shown("series:new (1-2)"), shown("creator:old (1)")));
    EXPECT_THAT(db_->Read(action::related_tags, {tags, MakeHash(3), {"sea"}, 10, 5}),
                ElementsAre(shown("series:new (1)")));
}

}  // namespace
}  // namespace tarvel::client
