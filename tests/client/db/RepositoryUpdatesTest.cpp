#include "client/core/db_actions/TagActions.h"
#include "client/media/db_actions/RepositoryActions.h"
#include "client/media/db_actions/RepositoryUpdateRows.h"
#include "foundation/base/Exceptions.h"
#include "foundation/network/repository/Metadata.h"
#include "tests/support/LostCommits.h"
#include "tests/support/ShownErrors.h"
#include "tests/support/client/ClientDatabase.h"

namespace tarvel::client {

class RepositoryUpdatesTest : public ClientDatabase {
protected:
    using Content = repository::ContentUpdate;
    using Definitions = repository::DefinitionsUpdate;

    class FileStore : public RunningClient {
    public:
        void AddFileFromBytes(const Hash& hash, Mime, const Bytes& bytes) override { files[hash] = bytes; }
        bool HasThumbnail(const Hash& hash) override { return thumbnails.contains(hash); }
        std::map<Hash, Bytes> files;
        std::set<Hash> thumbnails;
    };

    RepositoryUpdatesTest() {
        Close();
        db_ = std::make_unique<TestDB>(publisher_, workers_, folder_.path(), &store_);
        db_->Start();
        tags_ = AddService(TAG_REPOSITORY, "public tags");
        files_ = AddService(FILE_REPOSITORY, "public files");
    }

    // The server's id of a hash is its number, and that of a tag 100 plus its number.
    static Definitions MakeDefinitions(int num_hashes, const std::vector<std::string>& tags = {}) {
        Definitions update;
        for (int i = 1; i <= num_hashes; ++i) update.AddRow({i, MakeHash(i)});
        for (size_t i = 0; i < tags.size(); ++i) update.AddRow({static_cast<int64_t>(100 + i), tags[i]});
        return update;
    }
    // Tells the client of update files, one list for each index, and gives it those that are named as held.
    void Announce(const ServiceKey& service_key, const std::vector<std::vector<Hash>>& updates) {
        auto metadata = std::make_shared<repository::Metadata>();
        for (const auto& hashes : updates) metadata->AppendUpdate(hashes, 1, 2, 3);
        db_->WriteSynchronous(action::associate_repository_update_hashes, service_key, metadata);
    }
    void Import(const Hash& hash, const SerialisableBase& update) {
        const bool is_content = dynamic_cast<const Content*>(&update) != nullptr;
        db_->WriteSynchronous(action::import_update, update.DumpToNetworkBytes(), hash,
                              is_content ? APPLICATION_TARVEL_UPDATE_CONTENT : APPLICATION_TARVEL_UPDATE_DEFINITIONS);
    }
    template <class Update>
    int64_t Process(const ServiceKey& service_key, const Hash& hash, const Update& update) {
        const auto& action = std::is_same_v<Update, Content> ? action::process_repository_content
                                                             : action::process_repository_definitions;
        auto rows = std::make_shared<RepositoryUpdateRows>(update);
        int64_t count = 0;
        do {
            count += db_->WriteSynchronous(action, service_key, hash, rows, nullptr, 1.0);
        } while (!rows->IsFinished());
        return count;
    }
    ServiceId GetId(const ServiceKey& service_key) {
        ServiceId service_id = 0;
        Run([&](TestDB& db) { service_id = db.services_.GetServiceId(service_key); });
        return service_id;
    }

    FileStore store_;
    ServiceKey tags_, files_;
};

TEST_F(RepositoryUpdatesTest, AreProcessedUpToTheFirstMissingOne) {
    const std::vector<Hash> hashes = {MakeHash(9), MakeHash(8), MakeHash(7), MakeHash(6), MakeHash(5)};
    Announce(tags_, {{hashes[0], hashes[1]}, {hashes[2], hashes[3]}, {hashes[4]}});
    Import(hashes[0], Content());
    for (int i : {1, 2, 4}) Import(hashes[static_cast<size_t>(i)], Definitions());
    Import(hashes[1], Definitions());  // again
    EXPECT_EQ(4u, store_.files.size());
    EXPECT_EQ((std::vector{hashes[3]}), db_->Read(action::missing_repository_update_hashes, tags_));
    RepositoryWork work = db_->Read(action::repository_update_hashes_to_process, tags_);
    EXPECT_TRUE(work.first_definitions_work && work.first_content_work);
    EXPECT_EQ((std::vector{hashes[1]}), work.definition_hashes);
    EXPECT_EQ((std::vector{hashes[0]}), work.content_hashes);

    Process(tags_, hashes[1], Definitions());  // empty, yet done after one call
    EXPECT_EQ((RepositoryProgress{4, 1, 5}), db_->Read(action::repository_progress, tags_));
    Import(hashes[3], Content());
    work = db_->Read(action::repository_update_hashes_to_process, tags_);
    EXPECT_FALSE(work.first_definitions_work);
    EXPECT_EQ((std::vector{hashes[2], hashes[4]}), work.definition_hashes);
    EXPECT_EQ((std::vector{hashes[0], hashes[3]}), work.content_hashes);
    EXPECT_EQ(4u, db_->Read(action::repository_unprocessed_hashes, tags_).size());

    test::ShownErrors shown;
    EXPECT_THROW(
        db_->WriteSynchronous(action::import_update, Bytes("rubbish"), MakeHash(1), APPLICATION_TARVEL_UPDATE_CONTENT),
        DBException);
    EXPECT_EQ((std::vector<std::string>{"Was unable to parse an incoming update!"}), shown.Get());
}

TEST_F(RepositoryUpdatesTest, GoOnWhereTheTimeWasUp) {
    Announce(tags_, {{MakeHash(9000)}});
    auto rows = std::make_shared<RepositoryUpdateRows>(MakeDefinitions(1000));
    auto process = [&] {
        return db_->WriteSynchronous(action::process_repository_definitions, tags_, MakeHash(9000), rows, nullptr, 0.0);
    };
    EXPECT_EQ(50, process());
    test::LoseCommits(1);  // it is done again with the same rows
    EXPECT_EQ(50, process());
    EXPECT_EQ(100, Ask<int64_t>("SELECT count(*) FROM repository_hash_id_map_" + std::to_string(GetId(tags_)) + ";"));
    while (!rows->IsFinished()) process();
    EXPECT_EQ((RepositoryProgress{0, 1, 1}), db_->Read(action::repository_progress, tags_));
    EXPECT_EQ(1000, Ask<int64_t>("SELECT max(service_hash_id) FROM repository_hash_id_map_" +
                                 std::to_string(GetId(tags_)) + ";"));
}

TEST_F(RepositoryUpdatesTest, BringTagsAndFiles) {
    Announce(tags_, {{MakeHash(900)}, {MakeHash(901)}});
    Process(tags_, MakeHash(900), MakeDefinitions(3, {"Blue ", "colour", "azure", " "}));  // one is no tag at all
    Content content;
    content.AddRow({CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_ADD, Content::MappingsRow{100, {1, 2, 3}}});
    content.AddRow({CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_DELETE, Content::MappingsRow{100, {3}}});
    content.AddRow({CONTENT_TYPE_TAG_PARENTS, CONTENT_UPDATE_ADD, Content::TagPairRow{100, 101}});
    content.AddRow({CONTENT_TYPE_TAG_SIBLINGS, CONTENT_UPDATE_ADD, Content::TagPairRow{102, 100}});
    EXPECT_EQ(6, Process(tags_, MakeHash(901), content));
    EXPECT_EQ(6, Process(tags_, MakeHash(901), content));  // safe to repeat
    Run([&](TestDB& db) {
        auto count = [&](const std::string& tag) {
            return db.db_
                .QueryOne<int64_t>("SELECT count(*) FROM " +
                                       GenerateMappingsTableNames(db.services_.GetServiceId(tags_)).current +
                                       " WHERE tag_id = ?;",
                                   db.definitions_.FindTagId(tag).value())
                .value();
        };
        EXPECT_EQ(2, count("blue"));
        EXPECT_EQ(0, count("colour")) << "the server sends the tags that a parent adds";
    });
    EXPECT_EQ(1u, db_->Read(action::tag_siblings, std::optional(tags_)).at(tags_).at(CONTENT_STATUS_CURRENT).size());

    Announce(files_, {{MakeHash(902)}, {MakeHash(903)}});
    Process(files_, MakeHash(902), MakeDefinitions(3));
    Content files;
    for (int i : {1, 2, 3}) {
        files.AddRow({CONTENT_TYPE_FILES, CONTENT_UPDATE_ADD,
                      Content::FileRow{.hash_id = i, .size = 10, .mime = IMAGE_PNG, .timestamp = 77, .width = 5}});
    }
    files.AddRow({CONTENT_TYPE_FILES, CONTENT_UPDATE_DELETE, Content::HashId{3}});
    const auto shown = db_->Read(action::media_results, std::vector{MakeHash(2), MakeHash(3)}, true);
    EXPECT_EQ(4, Process(files_, MakeHash(903), files));
    publisher_.Process();
    EXPECT_TRUE(shown.at(1)->GetLocationsManager()->deleted.contains(files_));
    EXPECT_EQ(77, shown.at(0)->GetLocationsManager()->GetTimestamp(files_));
    EXPECT_EQ(20, db_->Read(action::service_info, files_).at(SERVICE_INFO_TOTAL_SIZE));

    store_.thumbnails = {MakeHash(1)};
    EXPECT_EQ((std::vector{MakeHash(2)}), db_->Read(action::missing_thumbnail_hashes, files_));
    EXPECT_EQ(1, Ask<int64_t>("SELECT count(*) FROM remote_thumbnails;"));
}

TEST_F(RepositoryUpdatesTest, ATagThatComesBackIsNotDeletedByALateUpdate) {
    const Hash definitions = MakeHash(900), adds = MakeHash(901), deletes = MakeHash(902);
    Announce(tags_, {{definitions}, {adds}, {deletes}, {adds}});  // equal changes make the same file
    Import(definitions, MakeDefinitions(1));
    Import(adds, Content());
    Process(tags_, definitions, MakeDefinitions(1));
    Process(tags_, adds, Content());
    Import(deletes, Content());
    EXPECT_EQ((std::vector{deletes, adds}),
              db_->Read(action::repository_update_hashes_to_process, tags_).content_hashes);
}

TEST_F(RepositoryUpdatesTest, LostDefinitionsAreProcessedAgain) {
    const Hash definitions = MakeHash(900), first = MakeHash(901), second = MakeHash(902);
    Announce(tags_, {{definitions}, {first}, {second}});
    Import(definitions, MakeDefinitions(1));
    Import(first, Content());
    Process(tags_, definitions, MakeDefinitions(100, {"blue"}));
    Process(tags_, first, Content());
    Content content;
    std::vector<int64_t> hash_ids(100);
    for (int i = 0; i < 100; ++i) hash_ids[static_cast<size_t>(i)] = i + 1;
    content.AddRow({CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_ADD, Content::MappingsRow{100, hash_ids}});
    content.AddRow({CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_ADD, Content::MappingsRow{100, {555}}});
    try {
        Process(tags_, second, content);
        ADD_FAILURE();
    } catch (const DBException& e) {
        EXPECT_NE(std::string::npos, std::string(e.what()).find("definition reference is in an invalid state"));
    }
    EXPECT_EQ((std::vector{definitions, second}), db_->Read(action::repository_unprocessed_hashes, tags_));
    EXPECT_EQ(6, Ask<int64_t>("SELECT count(*) FROM file_maintenance_jobs;"));  // two for each file
    EXPECT_EQ(0, Ask<int64_t>("SELECT count(*) FROM " + GenerateMappingsTableNames(GetId(tags_)).current + ";"));

    Process(tags_, definitions, MakeDefinitions(555, {"blue"}));
    EXPECT_EQ(101, Process(tags_, second, content));
}

TEST_F(RepositoryUpdatesTest, AResetRepositoryBeginsAnew) {
    Announce(tags_, {{MakeHash(900)}});
    Import(MakeHash(900), MakeDefinitions(3));
    Process(tags_, MakeHash(900), MakeDefinitions(3, {"blue"}));
    const ServiceId old_id = GetId(tags_);
    const std::vector<TagCensorshipRule> hidden = {{tags_, true, {"spoilers"}}};
    db_->WriteSynchronous(action::write_tag_censorship, hidden);
    db_->WriteSynchronous(action::push_recent_tags, tags_, std::vector<std::string>{"recent"});
    for (const ServicePtr& service : db_->Read(action::services, {TAG_REPOSITORY})) {
        db_->WriteSynchronous(action::reset_repository, service);
    }
    EXPECT_NE(old_id, GetId(tags_));
    EXPECT_EQ("public tags", db_->Read(action::services, {TAG_REPOSITORY}).at(0)->GetName());
    EXPECT_EQ(hidden, db_->Read(action::tag_censorship, std::nullopt));
    EXPECT_EQ((std::vector<std::string>{"recent"}), db_->Read(action::recent_tags, tags_));
    EXPECT_EQ((RepositoryProgress{}), db_->Read(action::repository_progress, tags_));
    Announce(tags_, {{MakeHash(900)}});
    EXPECT_EQ(1u,
              db_->Read(action::repository_update_hashes_to_process, tags_).definition_hashes.size());  // still held
}

}  // namespace tarvel::client
