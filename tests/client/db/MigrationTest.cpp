#include <fstream>

#include <gmock/gmock.h>

#include "client/core/Topics.h"
#include "client/core/jobs/JobKey.h"
#include "client/media/db_actions/WriteContentUpdates.h"
#include "client/media/migration/MigrationDestinations.h"
#include "client/media/migration/MigrationQueue.h"
#include "client/media/migration/MigrationSources.h"
#include "foundation/base/Clock.h"
#include "tests/support/client/FileStore.h"

namespace tarvel::client {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;
using MappingRows = std::vector<MigrationMapping>;

// A base class, so that the queue outlives the workers.
struct LateQueue {
    std::optional<MigrationQueue> queue_;
};

class Migration : protected LateQueue, public FileStore {
protected:
    template <class Source, class Destination>
    MigrationJob MakeJob(std::shared_ptr<Source> source, std::shared_ptr<Destination> destination) {
        using Row = typename decltype(source->GetSomeData())::value_type;
        return {publisher_, "title", std::shared_ptr<MigrationSource<Row>>(source),
                std::shared_ptr<MigrationDestination<Row>>(destination)};
    }
    template <class Source, class Destination>
    void Migrate(std::shared_ptr<Source> source, std::shared_ptr<Destination> destination) {
        const MigrationJob job = MakeJob(source, destination);
        job.Run(*job.Show({}));
    }
    auto From(const KnownService& service, MigrationMappingsFilter filter = {COMBINED_FILE_SERVICE_KEY, "sha256"},
              ContentStatus status = CONTENT_STATUS_CURRENT) {
        return std::make_shared<MigrationSourceTagServiceMappings>(*db_, service, filter, std::set{status});
    }
    auto To(const KnownService& service, ContentUpdateAction action = CONTENT_UPDATE_ADD) {
        return std::make_shared<MigrationDestinationTagServiceMappings>(*db_, publisher_, service, action);
    }
    template <class Source>
    auto Collect(std::shared_ptr<Source> source) {
        auto list = std::make_shared<MigrationDestinationList<typename decltype(source->GetSomeData())::value_type>>();
        Migrate(source, list);
        return list->GetDataReceived();
    }
    int64_t CountWorkLists() { return Ask<int64_t>("SELECT count(*) FROM durable_temp.sqlite_master;"); }

    const KnownService local_{AddService(LOCAL_TAG, "a"), LOCAL_TAG, "a"};
    const KnownService other_{AddService(LOCAL_TAG, "b"), LOCAL_TAG, "b"};
    const KnownService repository_{AddService(TAG_REPOSITORY, "c"), TAG_REPOSITORY, "c"};
    const Hash file_ = *Import(MakeJpeg(1)).hash;
    const MappingRows mappings_ = {{file_, {"cat", "series:x"}}, {MakeHash(1), {"dog"}}};
};

TEST_F(Migration, MappingsBetweenServices) {
    MappingRows many = mappings_;
    for (int i = 2; i < 600; ++i) many.push_back({MakeHash(i), {fmt::format("page:{}", i % 7)}});
    Migrate(std::make_shared<MigrationSourceList<MigrationMapping>>(many), To(local_));
    EXPECT_THAT(Collect(From(local_)), testing::UnorderedElementsAreArray(many));

    const TagFilter plain({{":", FILTER_BLACKLIST}});
    EXPECT_THAT(Collect(From(local_, {LOCAL_FILE_SERVICE_KEY, "sha256"})), ElementsAre(mappings_[0]));
    EXPECT_THAT(Collect(From(local_, {COMBINED_FILE_SERVICE_KEY, "sha256", {{MakeHash(1)}}})),
                ElementsAre(mappings_[1]));
    EXPECT_THAT(Collect(From(local_, {AddService(IPFS, "no caches"), "sha256"})), IsEmpty());

    Migrate(From(local_, {COMBINED_FILE_SERVICE_KEY, "sha256", {}, plain}), To(other_));
    EXPECT_THAT(Collect(From(other_)), UnorderedElementsAre(MigrationMapping{file_, {"cat"}}, mappings_[1]));
    Migrate(From(other_), To(other_, CONTENT_UPDATE_DELETE));
    const auto deleted = [&] { return From(other_, {COMBINED_FILE_SERVICE_KEY, "sha256"}, CONTENT_STATUS_DELETED); };
    EXPECT_EQ(Collect(deleted()).size(), 2);
    Migrate(deleted(), To(other_, CONTENT_UPDATE_CLEAR_DELETE_RECORD));
    EXPECT_THAT(Collect(deleted()), IsEmpty());
    EXPECT_EQ(CountWorkLists(), 0);
}

TEST_F(Migration, MappingsThroughAnArchiveOfOtherHashes) {
    Migrate(std::make_shared<MigrationSourceList<MigrationMapping>>(mappings_), To(local_));
    const auto path = folder_ / "tags.db";
    Migrate(From(local_, {COMBINED_FILE_SERVICE_KEY, "md5"}),
            std::make_shared<MigrationDestinationTTA>(path, HASH_TYPE_MD5));
    const auto read = [&](MigrationMappingsFilter filter) {
        return Collect(std::make_shared<MigrationSourceTTA>(*db_, path, filter));
    };
    EXPECT_THAT(read({LOCAL_FILE_SERVICE_KEY, "sha256"}), ElementsAre(mappings_[0]));  // the other has no known MD5
    EXPECT_THAT(read({TRASH_SERVICE_KEY, "sha256"}), IsEmpty());
    EXPECT_EQ(read({COMBINED_FILE_SERVICE_KEY, "sha1", {{file_}}}).at(0).first.size(), 20);
    EXPECT_THROW(Migrate(From(local_), std::make_shared<MigrationDestinationTTA>(path, HASH_TYPE_SHA256)),
                 TarvelException);
}

TEST_F(Migration, PairsThroughAnArchive) {
    const std::vector<MigrationPair> pairs = {{"Kitten ", "cat"}, {"character:x", "series:y"}, {"", "nothing"}};
    const TagFilter all, plain({{":", FILTER_BLACKLIST}});
    for (ContentType type : {CONTENT_TYPE_TAG_SIBLINGS, CONTENT_TYPE_TAG_PARENTS}) {
        const auto path = folder_ / fmt::format("{}.db", static_cast<int>(type));
        Migrate(std::make_shared<MigrationSourceList<MigrationPair>>(pairs),
                std::make_shared<MigrationDestinationTTPA>(path, type));
        Migrate(std::make_shared<MigrationSourceTTPA>(path, all, all),
                std::make_shared<MigrationDestinationTagServicePairs>(*db_, publisher_, repository_,
                                                                      CONTENT_UPDATE_PEND, type));
        EXPECT_THAT(Collect(std::make_shared<MigrationSourceTagServicePairs>(*db_, repository_, type, all, plain,
                                                                             std::set{CONTENT_STATUS_PENDING})),
                    ElementsAre(MigrationPair("kitten", "cat")));
    }
    EXPECT_EQ(Ask<std::string>("SELECT text FROM tag_parent_petitions JOIN texts ON reason_id = text_id;"),
              "Mass Migration Job");
}

TEST_F(Migration, WhoCancelsTheAddingOfParentsGetsNoneOfThemAndNoError) {
    Migrate(std::make_shared<MigrationSourceList<MigrationMapping>>(mappings_), To(local_));
    const std::vector<MigrationPair> pairs = {{"cat", "animal"}, {"dog", "animal"}, {"bird", "animal"}};
    const auto add_parents = [&] {
        Migrate(std::make_shared<MigrationSourceList<MigrationPair>>(pairs),
                std::make_shared<MigrationDestinationTagServicePairs>(*db_, publisher_, local_, CONTENT_UPDATE_ADD,
                                                                      CONTENT_TYPE_TAG_PARENTS));
    };
    const char* const count_parents = "SELECT count(*) FROM tag_parents;";
    {
        // Time flies, so the popup of a long job shows at once, and the user cancels it.
        struct FastClock : Clock {
            double Now() const override { return Clock::Now() + 10 * ++num_calls; }
            mutable std::atomic<int> num_calls{0};
        } clock;
        const ScopedClock scope(clock);
        const auto user = std::make_shared<int>();
        publisher_.sub(topic::modal_message, std::weak_ptr(user), [](const JobKeyPtr& popup) { popup->Cancel(); });
        publisher_.Close();  // from now on it delivers at once
        EXPECT_NO_THROW(add_parents());
    }
    EXPECT_EQ(Ask<int>(count_parents), 0);
    EXPECT_THAT(Collect(From(local_)), testing::UnorderedElementsAreArray(mappings_));
    add_parents();
    EXPECT_EQ(Ask<int>(count_parents), 3);
}

TEST_F(Migration, WhatIsCopiedAndThenDeletedIsNotLost) {
    MappingRows many;
    for (int i = 0; i < 600; ++i) many.push_back({MakeHash(i), {"cat"}});
    Migrate(std::make_shared<MigrationSourceList<MigrationMapping>>(many), To(local_));

    const auto user = std::make_shared<int>();
    std::vector<JobKeyPtr> popups;
    publisher_.sub(topic::message, std::weak_ptr(user), [&](const JobKeyPtr& popup) {
        popups.push_back(popup);
        if (popups.size() == 1) popup->PausePlay();
    });
    publisher_.Close();  // from now on it delivers at once
    queue_.emplace(workers_);
    const auto copy_and_delete = [&] {
        queue_->Add(MakeJob(From(local_), To(other_)));
        queue_->Add(MakeJob(From(local_), To(local_, CONTENT_UPDATE_DELETE)));
    };
    const auto wait_for_all = [&] {
        return test::WaitFor([&] { return std::ranges::all_of(popups, [](auto& popup) { return popup->IsDone(); }); });
    };

    copy_and_delete();
    popups.at(0)->Cancel();
    EXPECT_TRUE(wait_for_all());
    EXPECT_THAT(popups.at(1)->GetIfHasVariable(popup_text_1).value_or(""), testing::HasSubstr("not started"));
    EXPECT_EQ(Collect(From(local_)).size(), many.size());

    copy_and_delete();
    EXPECT_TRUE(wait_for_all());
    EXPECT_THAT(Collect(From(local_)), IsEmpty());
    EXPECT_EQ(Collect(From(other_)).size(), many.size());
}

TEST_F(Migration, OneThatIsSetUpAfterCancellingAnotherRuns) {
    struct SlowSource : MigrationSourceList<MigrationMapping> {
        SlowSource() : MigrationSourceList({}) {}
        void Prepare() override {
            EXPECT_TRUE(test::WaitFor([this] { return may_end.load(); }));
        }
        std::atomic<bool> may_end = false;
    };
    const auto user = std::make_shared<int>();
    std::vector<JobKeyPtr> popups;
    publisher_.sub(topic::message, std::weak_ptr(user), [&](const JobKeyPtr& popup) { popups.push_back(popup); });
    publisher_.Close();  // from now on it delivers at once
    queue_.emplace(workers_);

    const auto wrong = std::make_shared<SlowSource>();
    queue_->Add(MakeJob(wrong, To(other_)));
    popups.at(0)->Cancel();
    const MappingRows rows = {{MakeHash(1), {"cat"}}};
    queue_->Add(MakeJob(std::make_shared<MigrationSourceList<MigrationMapping>>(rows), To(other_)));
    wrong->may_end = true;
    EXPECT_TRUE(test::WaitFor([&] { return popups.at(1)->IsDone(); }));
    EXPECT_EQ(Collect(From(other_)).size(), 1);
}

TEST_F(Migration, AFailedPreparationCleansUp) {
    const auto alive = std::make_shared<int>();
    JobKeyPtr popup;
    publisher_.sub(topic::message, std::weak_ptr(alive), [&](const JobKeyPtr& job_key) { popup = job_key; });
    std::ofstream(folder_ / "no archive") << std::string(1000, 'x');
    EXPECT_ANY_THROW(
        Migrate(From(local_), std::make_shared<MigrationDestinationTTA>(folder_ / "no archive", HASH_TYPE_SHA256)));
    publisher_.Process();
    EXPECT_TRUE(popup && popup->IsDone());
    EXPECT_EQ(CountWorkLists(), 0);
    EXPECT_ANY_THROW(db_->WriteSynchronous(action::migration_clear_job, "x; DROP TABLE services"));
}

}  // namespace
}  // namespace tarvel::client
