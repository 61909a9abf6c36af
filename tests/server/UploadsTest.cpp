#include <fstream>

#include <gmock/gmock.h>

#include "foundation/base/model/Keys.h"
#include "foundation/base/serialisation/RegisterBaseObjects.h"
#include "foundation/files/reading/Sha256.h"
#include "foundation/network/RegisterNetworkObjects.h"
#include "foundation/network/http/UploadedFile.h"
#include "foundation/network/repository/ClientToServerUpdate.h"
#include "foundation/network/repository/ContentUpdate.h"
#include "foundation/network/repository/DefinitionsUpdate.h"
#include "foundation/network/repository/Petition.h"
#include "foundation/runtime/system/FileCopies.h"
#include "foundation/runtime/system/TemporaryFiles.h"
#include "foundation/runtime/threads/Publisher.h"
#include "foundation/runtime/threads/WorkerPools.h"
#include "server/db/DB.h"
#include "tests/support/TemporaryFolder.h"

namespace tarvel::server {
namespace {

using namespace repository;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

Hash GetHash(int number) {
    return GetSHA256(Bytes(std::to_string(number)));
}

std::vector<Hash> GetHashes(const std::vector<int>& numbers) {
    std::vector<Hash> hashes;
    for (int number : numbers) hashes.push_back(GetHash(number));
    return hashes;
}

// A file repository on the real database, whose accounts may do more and more. What its clients would see after each
// step is read from its update files.
class Uploads : public testing::Test {
protected:
    Uploads() {
        RegisterBaseObjects();
        RegisterNetworkObjects();
        db_.Start();

        Bytes key =
            db_.Read(action::access_key, SERVER_ADMIN_KEY, Bytes(std::string(DEFAULT_INITIAL_REGISTRATION_KEY)));
        AccountPtr server_admin = GetAccount(SERVER_ADMIN_KEY, key);
        auto all = db_.Read(action::services, {});
        service_ = std::static_pointer_cast<ServerServiceRepositoryFile>(
            ServerService::GenerateService(service_key_, FILE_REPOSITORY, "all", 45871));
        all.push_back(service_);
        moderator_ =
            GetAccount(service_key_, db_.WriteSynchronous(action::write_services, server_admin, all).at(service_key_));
        stamp_ = service_->GetMetadata()->GetNextUpdateBegin() + 1;
        petitioner_ = AddAccount(PERMISSION_ACTION_PETITION);
        creator_ = AddAccount(PERMISSION_ACTION_CREATE);
    }
    ~Uploads() override {
        db_.Stop();
        workers_.Shutdown();
        workers_.Join();
    }

    // A real certificate takes a second to make.
    static std::filesystem::path AddCertificate(const std::filesystem::path& folder) {
        for (const char* name : {"server.crt", "server.key"}) std::ofstream(folder / name) << name;
        return folder;
    }

    AccountPtr GetAccount(const ServiceKey& service_key, const Bytes& key) {
        return db_.Read(action::account, service_key, db_.Read(action::account_key_from_access_key, service_key, key));
    }

    AccountPtr AddAccount(PermissionAction action) {
        AccountType::Permissions permissions;
        for (ContentType content_type : REPOSITORY_CONTENT_TYPES) permissions[content_type] = action;
        auto types = db_.Read(action::account_types, service_key_, moderator_);
        types.push_back(
            AccountType::GenerateNewAccountTypeFromParameters("type", permissions, std::make_shared<BandwidthRules>()));
        db_.WriteSynchronous(action::write_account_types, service_key_, moderator_, types, {});
        Bytes key = db_.Read(action::registration_keys, service_key_, moderator_, 1, types.back()->GetAccountTypeKey(),
                             std::nullopt)[0];
        return GetAccount(service_key_, db_.Read(action::access_key, service_key_, key));
    }

    void Send(const AccountPtr& account, ContentUpdateAction action, const Content& content,
              const std::string& reason = "reason") {
        auto sent = std::make_shared<ClientToServerUpdate>();
        sent->AddContent(action, std::make_shared<Content>(content), reason);
        db_.WriteSynchronous(action::update, service_key_, account, sent, stamp_);
    }

    static Content Mappings(const std::string& tag, const std::vector<int>& files) {
        return Content(CONTENT_TYPE_MAPPINGS, Content::Mappings(tag, GetHashes(files)));
    }
    static Content Parent(const std::string& child, const std::string& parent) {
        return Content(CONTENT_TYPE_TAG_PARENTS, Content::TagPair(child, parent));
    }
    static Content Sibling(const std::string& bad, const std::string& good) {
        return Content(CONTENT_TYPE_TAG_SIBLINGS, Content::TagPair(bad, good));
    }

    std::shared_ptr<UploadedFile> MakeUpload(int number) {
        std::string content = std::to_string(number);
        auto upload = std::make_shared<UploadedFile>();
        upload->file = std::make_shared<TemporaryFile>(GetTempPath({}, store_.GetUploadFolder()));
        upload->file->handle().WriteAll(content);
        upload->hash = GetHash(number);
        upload->info.size = static_cast<int64_t>(content.size());
        upload->info.mime = IMAGE_PNG;
        upload->thumbnail = Bytes("thumbnail");
        return upload;
    }
    void Upload(const AccountPtr& account, int number, std::optional<std::string> ip = std::nullopt) {
        db_.WriteSynchronous(action::file, service_, account, MakeUpload(number), ip, stamp_);
    }

    // What the clients learn of the changes since the last call: "+tag: 1 2", "-child > parent" and the like.
    std::vector<std::string> Publish() {
        std::vector<std::string> changes;
        auto add = [&](char sign, const std::string& text) { changes.push_back(sign + text); };
        for (const Hash& hash : db_.WriteSynchronous(action::create_update, service_key_, stamp_, stamp_)) {
            std::ifstream stored(store_.GetFilePath(hash), std::ios::binary);
            auto object = CreateFromNetworkBytes(Bytes(std::string(std::istreambuf_iterator<char>(stored), {})));
            if (auto definitions = std::dynamic_pointer_cast<DefinitionsUpdate>(object)) {
                tags_.insert(definitions->GetTagIdsToTags().begin(), definitions->GetTagIdsToTags().end());
                for (const auto& [id, file_hash] : definitions->GetHashIdsToHashes()) {
                    for (int number = 0; number < 100; ++number) {
                        if (GetHash(number) == file_hash) files_[id] = " " + std::to_string(number);
                    }
                }
                continue;
            }
            auto content = ExpectSerialisable<ContentUpdate>(object);
            for (const auto& row : content->GetNewFiles()) add('+', "file" + files_.at(row.hash_id));
            for (int64_t id : content->GetDeletedFiles()) add('-', "file" + files_.at(id));
            auto add_mappings = [&](char sign, const std::vector<ContentUpdate::MappingsRow>& rows) {
                for (const auto& [tag_id, hash_ids] : rows) {
                    std::string text = tags_.at(tag_id) + ":";
                    for (int64_t id : hash_ids) text += files_.at(id);
                    add(sign, text);
                }
            };
            auto add_pairs = [&](char sign, const char* arrow, const std::vector<ContentUpdate::TagPairRow>& rows) {
                for (const auto& [first, second] : rows) add(sign, tags_.at(first) + arrow + tags_.at(second));
            };
            add_mappings('+', content->GetNewMappings());
            add_mappings('-', content->GetDeletedMappings());
            add_pairs('+', " > ", content->GetNewTagParents());
            add_pairs('-', " > ", content->GetDeletedTagParents());
            add_pairs('+', " = ", content->GetNewTagSiblings());
            add_pairs('-', " = ", content->GetDeletedTagSiblings());
        }
        stamp_ += 2;
        return changes;
    }

    int64_t GetScore(const AccountPtr& account) {
        return db_.Read(action::account_info, service_key_, moderator_, account).at("petition_score");
    }

    std::vector<std::string> GetPetition(ContentType content_type, ContentStatus status) {
        auto found = db_.Read(action::petition, service_key_, moderator_, content_type, status);
        std::vector<std::string> texts;
        for (const ContentPtr& content : found->GetContents()) texts.push_back(content->ToString());
        return texts;
    }

    test::TemporaryFolder folder_;
    Publisher publisher_;
    WorkerPools workers_;
    DB db_{publisher_, workers_, AddCertificate(folder_.path())};
    FileStore store_{folder_ / "server_files"};

    const ServiceKey service_key_ = GenerateKey();
    std::shared_ptr<ServerServiceRepositoryFile> service_;
    AccountPtr petitioner_, creator_, moderator_;
    int64_t stamp_ = 0;  // of the period that is open
    std::map<int64_t, std::string> tags_, files_;
};

TEST_F(Uploads, MappingsByPermission) {
    Send(petitioner_, CONTENT_UPDATE_PEND, Mappings("tag", {1}));
    EXPECT_THAT(Publish(), IsEmpty());
    Send(creator_, CONTENT_UPDATE_PEND, Mappings(" TAG ", {1, 2, 3}));
    EXPECT_THAT(Publish(), ElementsAre("+tag: 1 2 3"));
    EXPECT_THROW(Send(creator_, CONTENT_UPDATE_PEND, Mappings(" ", {1})), TarvelException);
    EXPECT_THROW(Send(creator_, CONTENT_UPDATE_PEND,
                      Content(CONTENT_TYPE_MAPPINGS, Content::Mappings("tag", {GetHash(1), Hash("no hash")}))),
                 BadRequestException);

    Send(petitioner_, CONTENT_UPDATE_PETITION, Mappings("tag", {1, 2, 9}));
    Send(creator_, CONTENT_UPDATE_PETITION, Mappings("tag", {2, 3}));
    Send(creator_, CONTENT_UPDATE_DENY_PETITION, Mappings("tag", {1, 2}));
    EXPECT_THAT(Publish(), IsEmpty());
    Send(moderator_, CONTENT_UPDATE_PETITION, Mappings("tag", {1, 2, 9}));
    Send(moderator_, CONTENT_UPDATE_DENY_PETITION, Mappings("tag", {3}));
    EXPECT_THAT(Publish(), ElementsAre("+tag: 3", "-tag: 1 2")) << "who petitioned for file 3 takes it for deleted";
    EXPECT_EQ(GetScore(petitioner_), 2);
    EXPECT_EQ(GetScore(creator_), 0) << "one approved, one denied";

    Send(creator_, CONTENT_UPDATE_PEND, Mappings("tag", {1, 4}));
    EXPECT_THAT(Publish(), ElementsAre("+tag: 4", "-tag: 1")) << "a moderator has deleted the other";
    Send(moderator_, CONTENT_UPDATE_PEND, Mappings("tag", {1}));
    EXPECT_THAT(Publish(), ElementsAre("+tag: 1"));
    Send(creator_, CONTENT_UPDATE_PEND, Mappings("tag", {1}));
    EXPECT_THAT(Publish(), IsEmpty());

    --stamp_;
    Send(creator_, CONTENT_UPDATE_PEND, Mappings("tag", {5}));
    ++stamp_;
    EXPECT_THAT(Publish(), ElementsAre("+tag: 5")) << "stamped into a period that was frozen meanwhile";
}

TEST_F(Uploads, TagParentsByPermission) {
    Send(creator_, CONTENT_UPDATE_PEND, Mappings("child", {1, 2, 3}));
    Send(moderator_, CONTENT_UPDATE_PEND, Mappings("parent", {2}));
    Send(moderator_, CONTENT_UPDATE_PETITION, Mappings("parent", {2}));
    Publish();

    Send(petitioner_, CONTENT_UPDATE_PEND, Parent("child", "parent"));
    Send(petitioner_, CONTENT_UPDATE_PEND, Parent("new", "parent"));
    EXPECT_THAT(Publish(), IsEmpty());
    Send(moderator_, CONTENT_UPDATE_DENY_PEND, Parent("new", "parent"));
    EXPECT_EQ(GetScore(petitioner_), -1);
    Send(moderator_, CONTENT_UPDATE_PEND, Parent("child", "parent"));
    EXPECT_THAT(Publish(), ElementsAre("+parent: 1 3", "+child > parent", "-new > parent"))
        << "file 2 has lost the parent on purpose, and who proposed the other pair takes it for added";
    EXPECT_EQ(GetScore(petitioner_), 2) << "3 files more";

    Send(petitioner_, CONTENT_UPDATE_PETITION, Parent("child", "parent"));
    Send(petitioner_, CONTENT_UPDATE_PETITION, Parent("child", "other"));
    Send(creator_, CONTENT_UPDATE_PETITION, Parent("child", "parent"));
    Send(moderator_, CONTENT_UPDATE_PETITION, Parent("child", "parent"));
    EXPECT_THAT(Publish(), ElementsAre("-child > parent"));
    EXPECT_EQ(GetScore(petitioner_), 5);
    Send(creator_, CONTENT_UPDATE_PEND, Parent("child", "parent"));
    EXPECT_THAT(Publish(), ElementsAre("-child > parent"));
}

TEST_F(Uploads, ABadTagHasOneGoodTag) {
    Send(creator_, CONTENT_UPDATE_PEND, Sibling("bad", "good"));
    Send(creator_, CONTENT_UPDATE_PEND, Sibling("bad", "better"));
    EXPECT_THAT(Publish(), ElementsAre("+bad = good"));
    Send(moderator_, CONTENT_UPDATE_PETITION, Sibling("bad", "good"));
    EXPECT_THAT(Publish(), ElementsAre("-bad = good"));
    Send(creator_, CONTENT_UPDATE_PEND, Sibling("bad", "better"));
    EXPECT_THAT(Publish(), ElementsAre("+bad = better"));
    Send(moderator_, CONTENT_UPDATE_PETITION, Sibling("bad", "better"));
    EXPECT_THAT(Publish(), ElementsAre("-bad = better")) << "although another pair of the tag was deleted before";

    // In the order in which a moderator is offered a correction: first the new pair, then the petition.
    Send(moderator_, CONTENT_UPDATE_PEND, Sibling("bad", "good"));
    Publish();
    Send(petitioner_, CONTENT_UPDATE_PETITION, Sibling("bad", "good"));
    Send(petitioner_, CONTENT_UPDATE_PEND, Sibling("bad", "best"));
    Send(moderator_, CONTENT_UPDATE_PEND, Sibling("bad", "best"));
    Send(moderator_, CONTENT_UPDATE_PETITION, Sibling("bad", "good"));
    EXPECT_THAT(Publish(), ElementsAre("+bad = best", "-bad = good"));

    // Who proposes a pair has it until the decision.
    Send(petitioner_, CONTENT_UPDATE_PEND, Sibling("bad", "worse"));
    Send(moderator_, CONTENT_UPDATE_DENY_PEND, Sibling("bad", "worse"));
    EXPECT_THAT(Publish(), ElementsAre("+bad = best", "-bad = worse"));
}

TEST_F(Uploads, ATagMayLoseSeveralSiblingsInOnePeriod) {
    Send(moderator_, CONTENT_UPDATE_PEND, Sibling("bad", "good"));
    Publish();
    Send(moderator_, CONTENT_UPDATE_PEND, Sibling("bad", "better"));
    Send(moderator_, CONTENT_UPDATE_PETITION, Sibling("bad", "better"));
    EXPECT_THAT(Publish(), UnorderedElementsAre("-bad = good", "-bad = better"));
}

TEST_F(Uploads, OneUpdateCanChangeASibling) {
    Send(moderator_, CONTENT_UPDATE_PEND, Sibling("a", "c"));
    Publish();
    auto change = std::make_shared<ClientToServerUpdate>();
    change->AddContent(CONTENT_UPDATE_PEND, std::make_shared<Content>(Sibling("a", "b")), "reason");
    change->AddContent(CONTENT_UPDATE_PETITION, std::make_shared<Content>(Sibling("a", "c")), "reason");
    db_.WriteSynchronous(action::update, service_key_, moderator_, change, stamp_);
    EXPECT_THAT(Publish(), testing::UnorderedElementsAre("-a = c", "+a = b"));
}

TEST_F(Uploads, FilesAreStoredOnceAndByPermission) {
    Upload(petitioner_, 1);
    EXPECT_THAT(Publish(), IsEmpty());
    EXPECT_THROW(store_.GetFilePath(GetHash(1)), NotFoundException);

    Upload(creator_, 1, "1.2.3.4");
    EXPECT_THAT(Publish(), ElementsAre("+file 1"));
    EXPECT_EQ(std::filesystem::file_size(store_.GetFilePath(GetHash(1))), 1u);
    EXPECT_TRUE(std::filesystem::exists(store_.GetThumbnailPath(GetHash(1))));
    EXPECT_EQ(db_.Read(action::ip, service_key_, moderator_, GetHash(1)),
              (std::pair<std::string, int64_t>("1.2.3.4", stamp_ - 2)));
    EXPECT_THROW(db_.Read(action::ip, service_key_, creator_, GetHash(1)), InsufficientCredentialsException);
    EXPECT_THROW(db_.Read(action::ip, service_key_, moderator_, GetHash(2)), NotFoundException);

    // A file that got lost comes back with the next upload.
    std::filesystem::remove(store_.GetFilePath(GetHash(1)));
    Upload(creator_, 1);
    EXPECT_TRUE(std::filesystem::exists(store_.GetFilePath(GetHash(1))));
    EXPECT_THAT(Publish(), IsEmpty());

    // What cannot be stored is not in the repository.
    std::filesystem::path folder = store_.GetExpectedFilePath(GetHash(2)).parent_path();
    std::filesystem::remove_all(folder);
    EXPECT_ANY_THROW(Upload(creator_, 2));
    EXPECT_THAT(Publish(), IsEmpty());
    std::filesystem::create_directory(folder);
    Upload(creator_, 2);
    EXPECT_THAT(Publish(), ElementsAre("+file 2"));

    Send(petitioner_, CONTENT_UPDATE_PETITION, Content(CONTENT_TYPE_FILES, GetHashes({1, 2, 3})));
    Send(moderator_, CONTENT_UPDATE_DENY_PETITION, Content(CONTENT_TYPE_FILES, GetHashes({1})));
    Send(moderator_, CONTENT_UPDATE_PETITION, Content(CONTENT_TYPE_FILES, GetHashes({2, 3})));
    EXPECT_THAT(Publish(), ElementsAre("+file 1", "-file 2")) << "who petitioned for file 1 takes it for deleted";
    EXPECT_EQ(GetScore(petitioner_), 0);
    Upload(creator_, 2);
    EXPECT_THAT(Publish(), ElementsAre("-file 2"));
    Upload(moderator_, 2);
    EXPECT_THAT(Publish(), ElementsAre("+file 2"));
    EXPECT_THAT(db_.Read(action::account_info, service_key_, moderator_, creator_),
                ElementsAre(testing::Pair("num_files", 1), testing::Pair("num_files_bytes", 1),
                            testing::Pair("num_mappings", 0), testing::Pair("petition_score", 0)));
}

TEST_F(Uploads, AFullRepositoryTakesFilesOfItsModeratorsOnly) {
    auto settings = std::get<4>(service_->ToTuple());
    settings->Set("max_storage", 3);
    service_ = std::static_pointer_cast<ServerServiceRepositoryFile>(
        ServerService::GenerateService(service_key_, FILE_REPOSITORY, "small", 1, settings));
    Upload(creator_, 10);
    Upload(creator_, 1);
    EXPECT_THROW(Upload(creator_, 2), InsufficientCredentialsException);
    Upload(moderator_, 2);
    EXPECT_THAT(Publish(), UnorderedElementsAre("+file 10", "+file 1", "+file 2"));

    Send(moderator_, CONTENT_UPDATE_PETITION, Content(CONTENT_TYPE_FILES, GetHashes({10})));
    Upload(creator_, 3);
    EXPECT_THROW(Upload(creator_, 4), InsufficientCredentialsException);
}

TEST_F(Uploads, ModeratorsSeeWhatBelongsTogether) {
    EXPECT_THROW(GetPetition(CONTENT_TYPE_FILES, CONTENT_STATUS_PETITIONED), NotFoundException);
    EXPECT_THROW(GetPetition(CONTENT_TYPE_ACCOUNTS, CONTENT_STATUS_PETITIONED), BadRequestException);
    EXPECT_THROW(db_.Read(action::petition, service_key_, creator_, CONTENT_TYPE_FILES, CONTENT_STATUS_PETITIONED),
                 InsufficientCredentialsException);

    const std::pair<const char*, std::vector<int>> mappings[] = {
        {"a", {1}}, {"b", {2}}, {"c", {1, 2}}, {"d", {3, 4, 5}}, {"series:e", {6}},
    };
    for (const auto& [tag, files] : mappings) {
        Send(creator_, CONTENT_UPDATE_PEND, Mappings(tag, files));
        Send(petitioner_, CONTENT_UPDATE_PETITION, Mappings(tag, files), "wrong");
    }
    std::set<std::vector<std::string>> seen;
    for (int i = 0; i < 60; ++i) {
        auto contents = GetPetition(CONTENT_TYPE_MAPPINGS, CONTENT_STATUS_PETITIONED);
        std::ranges::sort(contents);
        seen.insert(contents);
    }
    EXPECT_THAT(seen, UnorderedElementsAre(ElementsAre("MAPPINGS: a for 1 file", "MAPPINGS: b for 1 file"),
                                           ElementsAre("MAPPINGS: c for 2 files", "MAPPINGS: d for 3 files"),
                                           ElementsAre("MAPPINGS: series:e for 1 file")));

    Send(petitioner_, CONTENT_UPDATE_PEND, Sibling("x", "y"), "typo");
    Send(petitioner_, CONTENT_UPDATE_PEND, Sibling("x", "z"), std::string(5000, '!'));  // replaces the first
    auto found =
        db_.Read(action::petition, service_key_, moderator_, CONTENT_TYPE_TAG_SIBLINGS, CONTENT_STATUS_PENDING);
    EXPECT_EQ(found->GetReason(), std::string(4000, '!'));
    EXPECT_EQ(found->GetAction(), CONTENT_UPDATE_PEND);
    EXPECT_EQ(found->GetPetitionerAccount()->GetAccountKey(), petitioner_->GetAccountKey());
    EXPECT_THAT(GetPetition(CONTENT_TYPE_TAG_SIBLINGS, CONTENT_STATUS_PENDING), ElementsAre("SIBLING: \"x\" -> \"z\""));

    EXPECT_THAT(db_.Read(action::num_petitions, service_key_, moderator_),
                ElementsAre(PetitionCount(CONTENT_TYPE_FILES, CONTENT_STATUS_PETITIONED, 0),
                            PetitionCount(CONTENT_TYPE_MAPPINGS, CONTENT_STATUS_PETITIONED, 5),
                            PetitionCount(CONTENT_TYPE_TAG_PARENTS, CONTENT_STATUS_PENDING, 0),
                            PetitionCount(CONTENT_TYPE_TAG_PARENTS, CONTENT_STATUS_PETITIONED, 0),
                            PetitionCount(CONTENT_TYPE_TAG_SIBLINGS, CONTENT_STATUS_PENDING, 1),
                            PetitionCount(CONTENT_TYPE_TAG_SIBLINGS, CONTENT_STATUS_PETITIONED, 0)));
    EXPECT_THAT(db_.Read(action::num_petitions, service_key_, creator_), IsEmpty());
}

}  // namespace
}  // namespace tarvel::server
