// Siblings, parents and censorship: what the rules come to, and how the managers follow the database.

#include <thread>

#include <gmock/gmock.h>

#include "client/core/ClientConstants.h"
#include "client/core/Topics.h"
#include "client/core/options/ApplyOptions.h"
#include "client/core/options/ClientOptions.h"
#include "client/core/tag_rules/ManagedTagRules.h"
#include "client/core/tag_rules/TagCensorshipManager.h"
#include "client/core/tag_rules/TagParentsManager.h"
#include "client/core/tag_rules/TagSiblingsManager.h"
#include "client/core/tags/TagDisplay.h"
#include "foundation/runtime/database/TarvelDB.h"
#include "foundation/runtime/threads/JobSchedulers.h"
#include "foundation/runtime/threads/WorkerPools.h"
#include "tests/support/TemporaryFolder.h"
#include "tests/support/client/FakeServices.h"

namespace tarvel::client {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

const ServiceKey A{"a"};  // local services, by name
const ServiceKey B{"b"};
const ServiceKey REPOSITORY{"repository"};
const ServiceKey OTHER_REPOSITORY{"other repository"};

using Pairs = std::set<TagPair>;

ServiceKeysToStatusesToPairs OnRepository(Pairs pairs) {
    return {{REPOSITORY, {{CONTENT_STATUS_CURRENT, std::move(pairs)}}}};
}

std::string Collapse(const SiblingMaps& maps, const ServiceKey& service_key, std::string_view tag) {
    const TagText* ideal = maps.Get(service_key).FindIdeal(tag);
    return ideal ? ideal->str() : std::string(tag);
}

TEST(TagSiblings, ChainsLeadToTheirEnd) {
    SiblingMaps maps(OnRepository({{"a", "b"}, {"b", "c"}, {"x", "x"}}), {}, {REPOSITORY});
    EXPECT_EQ(Collapse(maps, REPOSITORY, "a"), "c");
    EXPECT_EQ(Collapse(maps, REPOSITORY, "b"), "c");
    EXPECT_EQ(Collapse(maps, REPOSITORY, "c"), "c");
    EXPECT_EQ(Collapse(maps, REPOSITORY, "unknown"), "unknown");
    for (const char* tag : {"a", "b", "c"}) {
        auto all = maps.Get(REPOSITORY).GetAll(tag);
        EXPECT_THAT(all, UnorderedElementsAre("a", "b", "c"));
        EXPECT_EQ(all.back(), "c");
    }
    EXPECT_THAT(maps.Get(REPOSITORY).GetAll("x"), ElementsAre("x"));
    EXPECT_THAT(maps.Get(REPOSITORY).GetAll("unknown"), ElementsAre("unknown"));
    EXPECT_EQ(maps.Get(REPOSITORY).Collapse({"a", "c", "d", "x"}), TagSet({"c", "d", "x"}));
    EXPECT_EQ(Collapse(maps, A, "a"), "a");
}

TEST(TagSiblings, CyclesStayOpenWhereTheTextsSay) {
    SiblingMaps two(OnRepository({{"a", "b"}, {"b", "a"}}), {}, {REPOSITORY});
    EXPECT_EQ(Collapse(two, REPOSITORY, "a"), "b");
    EXPECT_EQ(Collapse(two, REPOSITORY, "b"), "b");
    SiblingMaps three(OnRepository({{"a", "c"}, {"b", "a"}, {"c", "b"}, {"d", "a"}}), {}, {REPOSITORY});
    for (const char* tag : {"a", "b", "c", "d"}) EXPECT_EQ(Collapse(three, REPOSITORY, tag), "c");
}

TEST(TagSiblings, LocalServicesGoBeforeRepositories) {
    ServiceKeysToStatusesToPairs rows;
    rows[A][CONTENT_STATUS_CURRENT] = {{"1", "z"}};
    rows[B][CONTENT_STATUS_PENDING] = {{"1", "b"}, {"2", "b"}};
    rows[B][CONTENT_STATUS_DELETED] = {{"5", "b"}};
    rows[REPOSITORY][CONTENT_STATUS_CURRENT] = {{"2", "a"}, {"3", "y"}, {"4", "y"}};
    rows[OTHER_REPOSITORY][CONTENT_STATUS_CURRENT] = {{"3", "x"}};
    SiblingMaps maps(rows, {A, B}, {REPOSITORY, OTHER_REPOSITORY});
    std::vector<std::string> combined;
    for (const char* tag : {"1", "2", "3", "4", "5"}) combined.push_back(Collapse(maps, COMBINED_TAG_SERVICE_KEY, tag));
    EXPECT_THAT(combined, ElementsAre("z", "b", "x", "y", "5"));
    EXPECT_EQ(Collapse(maps, REPOSITORY, "3"), "y");
}

std::vector<std::string> GetAncestors(const ParentMaps& maps, const ServiceKey& service_key, std::string_view tag) {
    std::vector<std::string> result;
    for (const TagText& parent : maps.Get(service_key).GetAncestors(tag)) result.push_back(parent.str());
    return result;
}

ParentMaps::GetSiblings Siblings(const ServiceKeysToStatusesToPairs& rows = {}) {
    auto maps = std::make_shared<SiblingMaps>(rows, std::vector<ServiceKey>{}, std::vector{REPOSITORY});
    return [maps](const ServiceKey& key) { return std::shared_ptr<const SiblingGroups>(maps, &maps->Get(key)); };
}

TEST(TagParents, ClimbToTheTop) {
    ParentMaps maps(OnRepository({{"a", "b"}, {"a", "c"}, {"b", "d"}, {"c", "d"}, {"d", "e"}, {"x", "x"}}), Siblings());
    EXPECT_THAT(GetAncestors(maps, REPOSITORY, "a"), ElementsAre("b", "d", "e", "c"));
    EXPECT_THAT(GetAncestors(maps, COMBINED_TAG_SERVICE_KEY, "c"), ElementsAre("d", "e"));
    EXPECT_THAT(GetAncestors(maps, REPOSITORY, "x"), IsEmpty());
    EXPECT_THAT(GetAncestors(maps, A, "a"), IsEmpty());
}

TEST(TagParents, CyclesLoseTheirLastPair) {
    ParentMaps maps(OnRepository({{"a", "b"}, {"b", "c"}, {"c", "a"}}), Siblings());
    EXPECT_THAT(GetAncestors(maps, REPOSITORY, "a"), ElementsAre("b", "c"));
    EXPECT_THAT(GetAncestors(maps, REPOSITORY, "c"), IsEmpty());
}

TEST(TagParents, AreThoseOfIdealTags) {
    auto siblings = Siblings(OnRepository({{"b", "z"}, {"old a", "a"}}));
    ParentMaps maps(OnRepository({{"a", "b"}, {"old a", "c"}, {"b", "d"}}), siblings);
    EXPECT_THAT(GetAncestors(maps, REPOSITORY, "a"), ElementsAre("c", "z", "d"));
    EXPECT_THAT(GetAncestors(maps, REPOSITORY, "b"), IsEmpty());
}

// Pairs come from outside: neither long chains nor great nets may stop the client.
TEST(TagParents, AnyPairsAreReadInReasonableTime) {
    constexpr int LENGTH = 100'000;
    auto name = [](int number) { return std::to_string(1'000'000 + number); };
    Pairs down, up, net;
    for (int i = 0; i < LENGTH; ++i) {
        down.emplace(name(i + 1), name(i));
        up.emplace(name(i), name(i + 1));
    }
    down.emplace(name(0), name(LENGTH));
    for (int i = 0; i < 200; ++i) {
        for (int side : {0, 1}) {
            for (int next_side : {0, 1}) net.emplace(name(2 * i + side), name(2 * i + 2 + next_side));
        }
    }
    EXPECT_EQ(GetAncestors(ParentMaps(OnRepository(up), Siblings()), REPOSITORY, name(0)).size(), LENGTH);
    EXPECT_EQ(GetAncestors(ParentMaps(OnRepository(net), Siblings()), REPOSITORY, name(0)).size(), 400);
    ParentMaps cycle(OnRepository(down), Siblings());
    EXPECT_EQ(GetAncestors(cycle, REPOSITORY, name(0)).size(), LENGTH);
    SiblingMaps siblings(OnRepository(down), {}, {REPOSITORY});
    EXPECT_EQ(siblings.Get(REPOSITORY).GetAll(name(5)).size(), LENGTH + 1);
}

// ---- the managers

class Rows : public TarvelDB {
public:
    Rows(Publisher& publisher, Workers& workers, const std::filesystem::path& folder)
        : TarvelDB(publisher, workers, folder, "rows", {.minimum_free_space = 0}) {
        Serve(action::tag_siblings, [this](const std::optional<ServiceKey>&) {
            ++sibling_reads;
            return siblings;
        });
        Serve(action::tag_parents, [this](const std::optional<ServiceKey>&) { return parents; });
        Serve(action::tag_censorship, [this](const std::optional<ServiceKey>&) { return censorship; });
        Serve(action::filter_existing_tags, [](const ServiceKey&, const std::set<std::string>& tags) {
            return std::set<std::string>{*tags.begin()};
        });
    }
    ~Rows() override { Stop(); }

    // Changed only while nobody reads.
    ServiceKeysToStatusesToPairs siblings;
    ServiceKeysToStatusesToPairs parents;
    std::vector<TagCensorshipRule> censorship;
    int sibling_reads = 0;

protected:
    void CreateDB() override {
        db_.Execute("CREATE TABLE version (version INTEGER);");
        db_.Execute("INSERT INTO version (version) VALUES (?);", SOFTWARE_VERSION);
    }
    void UpdateDB(int) override {}
    void ManageDBError(JobDatabase& job, std::exception_ptr error) override { job.PutResult(error); }
};

struct NamedServices : test::FakeServices {
    NamedServices()
        : FakeServices({{A, LOCAL_TAG, "a"}, {B, LOCAL_TAG, "b"}, {REPOSITORY, TAG_REPOSITORY, "repository"}}) {}
};

class TagManagers : public testing::Test {
protected:
    TagManagers() { db.Start(); }
    ~TagManagers() override {
        db.Stop();
        schedulers.Shutdown();
        workers.Shutdown();
        workers.Join();
    }

    test::TemporaryFolder folder;
    Publisher publisher;
    WorkerPools workers;
    JobSchedulers schedulers{workers};
    Rows db{publisher, workers, folder.path()};
    NamedServices services;
    std::shared_ptr<TagSiblingsManager> siblings =
        std::make_shared<TagSiblingsManager>(publisher, schedulers, services);
    std::shared_ptr<TagParentsManager> parents = std::make_shared<TagParentsManager>(publisher, schedulers, *siblings);
    std::shared_ptr<TagCensorshipManager> censorship = std::make_shared<TagCensorshipManager>(publisher, *siblings);
};

TEST_F(TagManagers, ABurstOfChangesIsReadOnce) {
    int shown = 0;
    publisher.sub(topic::notify_new_siblings_gui, std::weak_ptr(siblings), [&] { ++shown; });
    siblings->Refresh(db);
    parents->Refresh(db);
    uint64_t generation = siblings->GetGeneration();

    db.siblings = OnRepository({{"old", "new"}});
    db.parents = OnRepository({{"child", "old"}});
    for (int i = 0; i < 10; ++i) {
        publisher.pub(topic::notify_new_siblings_data);
        publisher.pub(topic::notify_new_parents);
    }
    publisher.Process();
    schedulers.ClearOutDead();
    EXPECT_EQ(siblings->CollapseTag(REPOSITORY, "old"), "old");
    EXPECT_EQ(db.sibling_reads, 1);

    // The parents' turn comes first, and they need the new siblings.
    parents->RefreshIfDirty();
    EXPECT_EQ(siblings->CollapseTag(REPOSITORY, "old"), "new");
    EXPECT_THAT(parents->GetParents(REPOSITORY, "child"), ElementsAre(TagText("new")));
    EXPECT_GT(siblings->GetGeneration(), generation);
    siblings->RefreshIfDirty();
    EXPECT_EQ(db.sibling_reads, 2);
    publisher.Process();
    EXPECT_EQ(shown, 2);
}

TEST_F(TagManagers, OptionsMakeAllRulesHoldEverywhere) {
    db.siblings = OnRepository({{"old", "new"}});
    db.parents = OnRepository({{"child", "parent"}});
    siblings->Refresh(db);
    parents->Refresh(db);
    EXPECT_EQ(siblings->CollapseTags(A, {"old"}), TagSet({"old"}));
    EXPECT_EQ(parents->ExpandTags(A, {"child"}), TagSet({"child"}));
    siblings->SetApplyAllToAllServices(true);
    parents->SetApplyAllToAllServices(true);
    EXPECT_EQ(siblings->CollapseTags(A, {"old"}), TagSet({"new"}));
    EXPECT_EQ(parents->ExpandTags(A, {"child"}), TagSet({"child", "parent"}));
    EXPECT_EQ(siblings->CollapseTags(A, {"old"}, true), TagSet({"old"}));
    EXPECT_EQ(parents->ExpandTags(A, {"child"}, true), TagSet({"child"}));

    EXPECT_THAT(siblings->CollapseTagsToCount(A, {{"old", 2}, {"new", 3}, {"z", 1}}),
                ElementsAre(std::pair("new", 5), std::pair("z", 1)));
    EXPECT_THAT(siblings->CollapsePairs(A, {{"old", "z"}, {"new", "z"}, {"z", "old"}}),
                ElementsAre(TagPair("new", "z"), TagPair("z", "new")));
}

TEST_F(TagManagers, FollowTheOptions) {
    db.siblings = OnRepository({{"old", "new"}});
    db.parents = OnRepository({{"child", "parent"}});
    siblings->Refresh(db);
    parents->Refresh(db);
    ClientOptions options;
    options.SetBoolean("apply_all_siblings_to_all_services", true);
    options.SetBoolean("show_namespaces", false);
    ApplyOptions(options, *siblings, *parents);
    EXPECT_EQ(siblings->CollapseTags(A, {"old"}), TagSet({"new"}));
    EXPECT_EQ(parents->ExpandTags(A, {"child"}), TagSet({"child"}));
    EXPECT_EQ(RenderTag("creator:a", true), "a");

    ClientOptions other_options;
    other_options.SetBoolean("apply_all_parents_to_all_services", true);
    ApplyOptions(other_options, *siblings, *parents);
    EXPECT_EQ(siblings->CollapseTags(A, {"old"}), TagSet({"old"}));
    EXPECT_EQ(parents->ExpandTags(A, {"child"}), TagSet({"child", "parent"}));
    EXPECT_EQ(RenderTag("creator:a", true), "creator:a");
}

// Importing and the client API ask this way.
TEST_F(TagManagers, AnswerAsOneSetOfRules) {
    db.siblings = OnRepository({{"old", "new"}});
    db.parents = OnRepository({{"child", "parent"}});
    db.censorship = {{REPOSITORY, true, {"blue"}}};
    siblings->Refresh(db);
    parents->Refresh(db);
    censorship->Refresh(db);
    ManagedTagRules rules(db, *siblings, *parents, *censorship);
    EXPECT_THAT(rules.CollapseTags(REPOSITORY, {"new", "old", "z"}), ElementsAre("new", "z"));
    EXPECT_THAT(rules.ExpandTags(REPOSITORY, {"child"}), ElementsAre("child", "parent"));
    EXPECT_THAT(rules.FilterCensoredTags(REPOSITORY, {"blue", "red"}), ElementsAre("red"));
    EXPECT_THAT(rules.FilterExistingTags(REPOSITORY, {"a", "b"}), ElementsAre("a"));
}

// The database's thread asks the managers during a search, while they read the database.
TEST_F(TagManagers, SearchesGoOnDuringARefresh) {
    siblings->Refresh(db);
    db.siblings = OnRepository({{"old", "new"}});
    std::atomic<bool> done = false;
    std::thread reader([&] {
        while (!done) {
            siblings->CollapseTag(REPOSITORY, "old");
            parents->GetParents(REPOSITORY, "old");
        }
    });
    for (int i = 0; i < 50; ++i) parents->Refresh(db), siblings->Refresh(db);
    done = true;
    reader.join();
    EXPECT_EQ(siblings->CollapseTag(REPOSITORY, "old"), "new");
}

TEST_F(TagManagers, CensorshipHidesWhatTheRulesSay) {
    db.censorship = {{COMBINED_TAG_SERVICE_KEY, true, {"spoiler:"}},
                     {A, true, {"blue"}},
                     {B, false, {"creator:"}},
                     {REPOSITORY, false, {}}};
    censorship->Refresh(db);
    TagSet tags = {"spoiler", "spoiler:death", "blue", "eyes:blue", "creator:me"};
    EXPECT_EQ(censorship->FilterTags(A, tags), TagSet({"spoiler", "creator:me"}));
    EXPECT_EQ(censorship->FilterTags(B, tags), TagSet({"creator:me"}));
    EXPECT_EQ(censorship->FilterTags(REPOSITORY, tags), TagSet());
    EXPECT_EQ(censorship->FilterTags(OTHER_REPOSITORY, tags), TagSet({"spoiler", "blue", "eyes:blue", "creator:me"}));
    db.siblings = OnRepository({{"azure", "blue"}, {"blue", "spoiler:sky"}});
    siblings->Refresh(db);
    EXPECT_EQ(censorship->FilterTags(A, {"azure", "blue", "red"}), TagSet({"red"})) << "it would be shown as the other";
    db.siblings = {};
    siblings->Refresh(db);
    EXPECT_EQ(censorship->GetInfo(OTHER_REPOSITORY), (TagCensorshipRule{OTHER_REPOSITORY, true, {}}));
    EXPECT_EQ(censorship->FilterStatusesToPairs(
                  A, {{CONTENT_STATUS_CURRENT, {{"a", "b"}, {"a", "blue"}, {"spoiler:a", "b"}}}}),
              (StatusesToPairs{{CONTENT_STATUS_CURRENT, {{"a", "b"}}}}));

    std::map<ServiceKey, StatusesToTags> file;
    file[A][CONTENT_STATUS_CURRENT] = tags;
    file[B][CONTENT_STATUS_PENDING] = tags;
    censorship->FilterServiceKeysToStatusesToTags(file);
    EXPECT_EQ(file[A][CONTENT_STATUS_CURRENT], TagSet({"spoiler", "creator:me"}));
    EXPECT_EQ(file[B][CONTENT_STATUS_PENDING], TagSet({"creator:me"}));

    // The tags of files that are shown are read again, once the new rules hold.
    db.censorship = {};
    auto shown = std::make_shared<TagSet>();
    publisher.sub(topic::notify_new_force_refresh_tags_data, std::weak_ptr(shown),
                  [&] { *shown = censorship->FilterTags(A, tags); });
    publisher.pub(topic::notify_new_tag_censorship);
    publisher.Process();
    publisher.Process();  // what that has published
    EXPECT_EQ(*shown, tags);
}

}  // namespace
}  // namespace tarvel::client
