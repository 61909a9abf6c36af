#include <algorithm>
#include <map>

#include "client/core/db_actions/ServiceActions.h"
#include "client/core/db_actions/TagActions.h"
#include "client/media/db_actions/FileActions.h"
#include "client/media/db_actions/RepositoryActions.h"
#include "client/media/db_actions/SearchActions.h"
#include "foundation/network/repository/ClientToServerUpdate.h"
#include "tests/support/client/ClientDatabase.h"

namespace tarvel::client {

// What the tag input boxes, the upload menu and the search pages ask.
class TagQueries : public ClientDatabase {
protected:
    void Change(const ServiceKey& service_key, ContentType type, ContentUpdateAction action, ContentUpdateRow row,
                std::optional<std::string> reason = {}) {
        db_->WriteSynchronous(action::content_updates,
                              std::make_shared<const ServiceKeysToContentUpdates>(ServiceKeysToContentUpdates{
                                  {service_key, {ContentUpdate(type, action, std::move(row), std::move(reason))}}}),
                              true);
    }
    void Tag(const std::string& tag, int first_file, int last_file, ContentUpdateAction action = CONTENT_UPDATE_ADD,
             const ServiceKey& service_key = DEFAULT_LOCAL_TAG_SERVICE_KEY) {
        Hashes hashes;
        for (int file = first_file; file <= last_file; ++file) hashes.insert(MakeHash(file));
        Change(service_key, CONTENT_TYPE_MAPPINGS, action, MappingRow{tag, hashes}, "because");
    }

    // "tag (current) (+pending)", sorted.
    std::vector<std::string> Complete(AutocompleteQuery query) {
        std::vector<std::string> texts;
        for (const Predicate& predicate : db_->Read(action::autocomplete_predicates, query))
            texts.push_back(predicate.ToString());
        std::ranges::sort(texts);
        return texts;
    }
    std::vector<std::string> Complete(const std::string& text) { return Complete({.search_text = text}); }
};

using Texts = std::vector<std::string>;

TEST_F(TagQueries, CompletesWhatIsTyped) {
    AddFiles(1, 4);
    Tag("blue sky", 1, 3);
    Tag("series:blue", 1, 1);
    Tag("series:sea", 1, 2);
    Tag("creator:sea", 3, 3);
    Tag("a_b", 1, 1);
    Tag("axb", 1, 1);
    Tag("::)", 1, 1);
    Tag("title:star wars: a new hope", 1, 1);

    const std::pair<std::string, Texts> cases[] = {
        {"blu*", {"blue sky (3)", "series:blue (1)"}},
        {"sky*", {"blue sky (3)"}},  // any word
        {"blue*sky", {"blue sky (3)"}},
        {"a_b*", {"a_b (1)"}},
        {"*x*", {"axb (1)"}},
        {"series:", {"series:blue (1)", "series:sea (2)"}},
        {"series:*", {"series:blue (1)", "series:sea (2)"}},
        {"series:se*", {"series:sea (2)"}},
        {"*r:sea*", {"creator:sea (1)"}},
        {"*", {}},
        {"", {}},
        {"nothing*", {}},
        {"unknown:sea*", {}},
        {"star wars:a new*", {"title:star wars: a new hope (1)"}},
        {"\"blue\" OR sky*", {}},  // quotes do not end the phrase
    };
    for (const auto& [text, expected] : cases) EXPECT_EQ(expected, Complete(text)) << text;

    EXPECT_EQ((Texts{"creator:sea (1)", "series:sea (2)"}), Complete({.search_text = "sea", .exact_match = true}));
    EXPECT_EQ(Texts{":) (1)"}, Complete({.search_text = "::)", .exact_match = true}));
    EXPECT_EQ((Texts{"creator:sea (1)", "sea (2-3)", "series:sea (2)"}),
              Complete({.search_text = "sea*", .add_namespaceless = true}));

    auto job_key = std::make_shared<JobKey>(JobKeyOptions{.cancellable = true});
    job_key->Cancel();
    EXPECT_EQ(Texts{}, Complete({.search_text = "blu*", .job_key = job_key}));
}

TEST_F(TagQueries, CountsByServiceAndStatus) {
    AddFiles(1, 4);
    ServiceKey repository = AddService(TAG_REPOSITORY, "shared tags");
    ServiceKey ipfs = AddService(IPFS, "ipfs");
    Tag("blue", 1, 3);
    Tag("blue", 3, 4, CONTENT_UPDATE_PEND, repository);
    Tag("blue", 7, 9);  // files that are only heard of
    Run([&](TestDB& db) {
        db.db_.Execute("INSERT INTO current_files VALUES (?, 1, 5);", db.services_.GetServiceId(ipfs));
    });
    EXPECT_EQ(Texts{"blue (6) (+2)"}, Complete("blue"));
    EXPECT_EQ(Texts{"blue (3) (+2)"}, Complete({.file_service_key = LOCAL_FILE_SERVICE_KEY, .search_text = "blue"}));
    EXPECT_EQ(Texts{"blue (1)"}, Complete({.file_service_key = ipfs, .search_text = "blue"}));
    EXPECT_EQ(Texts{"blue (+2)"}, Complete({.tag_service_key = repository, .search_text = "blue"}));
    EXPECT_EQ(Texts{"blue (6)"}, Complete({.search_text = "blue", .include_pending = false}));

    std::set<std::string> tags = {"blue", "red"};
    EXPECT_EQ(std::set<std::string>{"blue"},
              db_->Read(action::filter_existing_tags, DEFAULT_LOCAL_TAG_SERVICE_KEY, tags));
    EXPECT_TRUE(db_->Read(action::filter_existing_tags, repository, tags).empty());  // pending is not there yet
}

TEST_F(TagQueries, FindsOtherNamesOfATag) {
    AddFiles(1, 1);
    Tag("feline", 1, 1);
    Change(DEFAULT_LOCAL_TAG_SERVICE_KEY, CONTENT_TYPE_TAG_SIBLINGS, CONTENT_UPDATE_ADD, TagPairRow{"cat", "feline"});
    Change(DEFAULT_LOCAL_TAG_SERVICE_KEY, CONTENT_TYPE_TAG_SIBLINGS, CONTENT_UPDATE_ADD, TagPairRow{"kitty", "cat"});
    EXPECT_EQ(Texts{"feline (1)"}, Complete("cat*"));
    EXPECT_EQ(Texts{"feline (1)"}, Complete("kitty*"));

    Change(DEFAULT_LOCAL_TAG_SERVICE_KEY, CONTENT_TYPE_TAG_SIBLINGS, CONTENT_UPDATE_ADD, TagPairRow{"kitty", "kitten"});
    EXPECT_EQ(Texts{}, Complete("kitty*"));
}

TEST_F(TagQueries, RemembersRecentTags) {
    client_.GetOptions().SetNoneableInteger("num_recent_tags", 3);
    db_->WriteSynchronous(action::push_recent_tags, DEFAULT_LOCAL_TAG_SERVICE_KEY, Texts{"1", "2", "3", "4"});
    db_->WriteSynchronous(action::push_recent_tags, DEFAULT_LOCAL_TAG_SERVICE_KEY, Texts{"2"});
    EXPECT_EQ((Texts{"2", "4", "3"}), db_->Read(action::recent_tags, DEFAULT_LOCAL_TAG_SERVICE_KEY));
    EXPECT_EQ(3, Ask<int64_t>("SELECT count(*) FROM recent_tags;"));
    Run([](TestDB& db) { db.db_.Execute("UPDATE recent_tags SET timestamp = timestamp + 31536000;"); });
    db_->WriteSynchronous(action::push_recent_tags, DEFAULT_LOCAL_TAG_SERVICE_KEY, Texts{"5"});
    EXPECT_EQ((Texts{"5", "2", "4"}), db_->Read(action::recent_tags, DEFAULT_LOCAL_TAG_SERVICE_KEY))
        << "the clock was ahead for a while";
    db_->WriteSynchronous(action::push_recent_tags, DEFAULT_LOCAL_TAG_SERVICE_KEY, std::nullopt);
    EXPECT_EQ(Texts{}, db_->Read(action::recent_tags, DEFAULT_LOCAL_TAG_SERVICE_KEY));
}

TEST_F(TagQueries, SuggestsTagsOfFilesThatAreAlike) {
    AddFiles(1, 10);
    Tag("sea", 1, 5);
    Tag("sky", 1, 4);
    Tag("ship", 1, 3);
    Tag("gull", 3, 3);
    Tag("desert", 6, 10);
    Texts texts;
    for (const Predicate& predicate :
         db_->Read(action::related_tags, {DEFAULT_LOCAL_TAG_SERVICE_KEY, MakeHash(1), {"sea", "sky"}, 10, 5})) {
        texts.push_back(predicate.ToString());
    }
    std::ranges::sort(texts);
    EXPECT_EQ((Texts{"gull (1)", "ship (2)"}), texts);  // without the file itself
}

TEST_F(TagQueries, OffersSystemPredicates) {
    AddFiles(1, 3);
    Change(LOCAL_FILE_SERVICE_KEY, CONTENT_TYPE_FILES, CONTENT_UPDATE_INBOX, Hashes{MakeHash(1)});
    auto get_first = [&](const ServiceKey& service_key) {
        Texts texts;
        for (const Predicate& predicate : db_->Read(action::file_system_predicates, service_key))
            texts.push_back(predicate.ToString());
        texts.resize(std::min<size_t>(texts.size(), 4));
        return texts;
    };
    EXPECT_EQ((Texts{"system:everything (3)", "system:inbox (1)", "system:archive (2)", "system:dimensions"}),
              get_first(LOCAL_FILE_SERVICE_KEY));
    EXPECT_EQ((Texts{"system:everything", "system:file relationships", "system:file service", "system:hash"}),
              get_first(COMBINED_FILE_SERVICE_KEY));

    Execute("UPDATE service_info SET info = 11000;");
    EXPECT_EQ("system:inbox (11,000)", get_first(LOCAL_FILE_SERVICE_KEY).at(0));
    client_.GetOptions().SetBoolean("always_show_system_everything", true);
    EXPECT_EQ("system:everything (11,000)", get_first(LOCAL_FILE_SERVICE_KEY).at(0));
}

TEST_F(TagQueries, HandsOutPendingContentPieceByPiece) {
    ServiceKey tags = AddService(TAG_REPOSITORY, "shared tags");
    ServiceKey files = AddService(FILE_REPOSITORY, "shared files");
    AddFiles(1, 150);
    EXPECT_TRUE(std::holds_alternative<std::monostate>(db_->Read(action::pending, tags, {})));
    Tag("blue", 1, 150, CONTENT_UPDATE_PEND, tags);
    for (const char* child : {"a", "b", "c"}) {
        Change(tags, CONTENT_TYPE_TAG_PARENTS, CONTENT_UPDATE_PEND, TagPairRow{child, "parent"}, "because");
        Change(tags, CONTENT_TYPE_TAG_SIBLINGS, CONTENT_UPDATE_PEND, TagPairRow{child, "good"}, "because");
    }
    Change(files, CONTENT_TYPE_FILES, CONTENT_UPDATE_PEND, Hashes{MakeHash(7)});

    auto counts = db_->Read(action::nums_pending);
    EXPECT_EQ(150, counts[tags][SERVICE_INFO_NUM_PENDING_MAPPINGS]);
    EXPECT_EQ(3, counts[tags][SERVICE_INFO_NUM_PENDING_TAG_PARENTS]);
    EXPECT_EQ(1, counts[files][SERVICE_INFO_NUM_PENDING_FILES]);

    PendingUpload next = db_->Read(action::pending, tags, {});
    auto update = std::get<std::shared_ptr<repository::ClientToServerUpdate>>(next);
    EXPECT_EQ(100u, update->GetHashes().size());
    EXPECT_EQ(1u, update->GetContentDataIterator(CONTENT_TYPE_TAG_PARENTS, CONTENT_UPDATE_PEND).size());
    auto siblings = update->GetContentDataIterator(CONTENT_TYPE_TAG_SIBLINGS, CONTENT_UPDATE_PEND);
    ASSERT_EQ(3u, siblings.size());
    EXPECT_EQ("because", siblings[0].second);

    next = db_->Read(action::pending, tags,
                     {{SERVICE_INFO_NUM_PENDING_MAPPINGS, SERVICE_INFO_NUM_PENDING_TAG_SIBLINGS}, {}});
    update = std::get<std::shared_ptr<repository::ClientToServerUpdate>>(next);
    EXPECT_TRUE(update->GetHashes().empty());
    EXPECT_EQ(1u, update->GetContentDataIterator(CONTENT_TYPE_TAG_PARENTS, CONTENT_UPDATE_PEND).size());
    EXPECT_TRUE(update->GetContentDataIterator(CONTENT_TYPE_TAG_SIBLINGS, CONTENT_UPDATE_PEND).empty());

    next = db_->Read(action::pending, files, {});
    EXPECT_EQ(MakeHash(7), std::get<MediaResultPtr>(next)->GetHash());
}

// A record does not learn what a repository's updates did to its file, so the user may well ask for what is so already.
TEST_F(TagQueries, AnUploadThatChangesNothingIsNotHandedOutAgain) {
    ServiceKey files = AddService(FILE_REPOSITORY, "shared files");
    AddFiles(1, 2);
    const FileRow uploaded{MakeHash(1), nullptr, 5, ""};
    Change(files, CONTENT_TYPE_FILES, CONTENT_UPDATE_ADD, uploaded);
    Change(files, CONTENT_TYPE_FILES, CONTENT_UPDATE_PEND, Hashes{MakeHash(1)});
    Change(files, CONTENT_TYPE_FILES, CONTENT_UPDATE_ADD, uploaded);
    EXPECT_FALSE(std::holds_alternative<MediaResultPtr>(db_->Read(action::pending, files, {})));

    Change(files, CONTENT_TYPE_FILES, CONTENT_UPDATE_PETITION, Hashes{MakeHash(2)}, "because");
    Change(files, CONTENT_TYPE_FILES, CONTENT_UPDATE_DELETE, Hashes{MakeHash(2)});
    EXPECT_TRUE(std::holds_alternative<std::monostate>(db_->Read(action::pending, files, {})));
}

}  // namespace tarvel::client
