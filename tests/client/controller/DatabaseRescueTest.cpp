#include <cstdlib>
#include <fstream>

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "client/core/ClientConstants.h"
#include "client/media/db_actions/ImportedFile.h"
#include "client/media/db_actions/SearchActions.h"
#include "client/media/db_actions/WriteContentUpdates.h"
#include "client/media/search/FileSearchContext.h"
#include "foundation/runtime/system/Paths.h"
#include "tests/support/ShownErrors.h"
#include "tests/support/client/ClientDatabase.h"

namespace tarvel::client {
namespace {

namespace fs = std::filesystem;

// A library with damaged pages, whose owner follows "database recovery.txt" to the letter.
class DatabaseRescue : public ClientDatabase {
protected:
    static constexpr int NUM_FILES = 1000;

    void SetUp() override {
        ImportAll();
        std::vector<ContentUpdate> updates;
        for (int file = 1; file <= NUM_FILES; ++file) {
            for (const std::string& tag : {GetTitle(file), fmt::format("album {}:page", file % 500)})
                updates.emplace_back(CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_ADD, MappingRow{tag, {MakeHash(file)}});
        }
        WriteContentUpdatesSynchronous(*db_, {{DEFAULT_LOCAL_TAG_SERVICE_KEY, updates}});
    }

    void ImportAll() {
        for (int number = 1; number <= NUM_FILES; ++number) {
            auto file = std::make_shared<ImportedFile>();
            file->hashes = {MakeHash(number), Bytes(fmt::format("md5 {}", number)),
                            Bytes(fmt::format("sha1 {}", number)), Bytes(fmt::format("sha512 {}", number))};
            file->info = {.size = number, .mime = IMAGE_PNG};
            db_->WriteSynchronous(action::import_file, file);
        }
    }
    static std::string GetTitle(int file) { return fmt::format("title:picture {} of the sea", file); }

    void DamageAPageOf(const std::string& file_name, const std::string& table) {
        int64_t page = 0, page_size = 0;
        {
            Sqlite db(folder_ / file_name);
            const auto pages = db.QueryList<int64_t>(
                "SELECT pageno FROM dbstat WHERE name = ? AND pagetype = 'leaf' ORDER BY path;", table);
            page = pages.at(pages.size() / 2);
            page_size = *db.QueryOne<int64_t>("PRAGMA page_size;");
        }
        std::fstream file(folder_ / file_name, std::ios::in | std::ios::out | std::ios::binary);
        file.seekp((page - 1) * page_size) << std::string(page_size, '\xff');
    }

    void Rescue(const std::string& file_name) {
        std::ifstream text(GetInstallation().base_dir / "help" / "database recovery.txt");
        std::string commands, line;
        while (std::getline(text, line) && !line.ends_with("rm -f rescued.db")) {
        }
        for (; line.find_first_not_of(' ') != line.npos; std::getline(text, line)) commands += line + "\n";
        ASSERT_THAT(commands, testing::HasSubstr(".clone rescued.db"));
        for (size_t at = 0; (at = commands.find("client.db", at)) != commands.npos; at += file_name.size())
            commands.replace(at, 9, file_name);
        std::ofstream(folder_ / "rescue") << commands;
        ASSERT_EQ(std::system(fmt::format("cd '{}' && sh rescue >log 2>&1", folder_.path().string()).c_str()), 0);
    }

    void RescueOrRemove(const std::string& file_name) {
        file_name == "client.caches.db" ? void(fs::remove(folder_ / file_name)) : Rescue(file_name);
    }

    size_t CountFilesWith(const std::string& tag) {
        FileQuery query;
        query.context = std::make_shared<const FileSearchContext>(LOCAL_FILE_SERVICE_KEY, COMBINED_TAG_SERVICE_KEY,
                                                                  Predicates{Predicate(PREDICATE_TYPE_TAG, tag)});
        return db_->Read(action::file_query_ids, query).size();
    }
    int CountLostTags() {
        int lost = 0;
        for (int file = 1; file <= NUM_FILES; ++file) lost += CountFilesWith(GetTitle(file)) != 1;
        for (int album = 0; album < 500; ++album) lost += CountFilesWith(fmt::format("album {}:page", album)) != 2;
        return lost;
    }
    void ExpectThatAllWorks() {
        WriteContentUpdatesSynchronous(
            *db_, {{DEFAULT_LOCAL_TAG_SERVICE_KEY,
                    {{CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_ADD, MappingRow{"new:tag", {MakeHash(1)}}}}}});
        EXPECT_EQ(CountFilesWith("new:tag"), 1u);
        for (const std::string text : {"new:ta*", "picture 77 of*"})
            EXPECT_EQ(db_->Read(action::autocomplete_predicates, {.search_text = text}).size(), 1u) << text;
        ImportAll();
        for (const char* service : {"all local files", "my files"}) {
            EXPECT_EQ(Ask<int>("SELECT count(*) FROM current_files JOIN services USING (service_id) WHERE name = ?;",
                               service),
                      NUM_FILES);
        }
        EXPECT_EQ(Ask<int>("SELECT count(*) FROM (SELECT hash_id FROM files_info UNION SELECT hash_id FROM "
                           "file_maintenance_jobs WHERE job_type = 0);"),
                  NUM_FILES);
    }

    const std::map<std::string, std::vector<std::string>> tables_ = {
        {"client.db", {"current_files", "files_info", "version"}},
        {"client.caches.db", {"local_tags_cache"}},
        {"client.mappings.db", {"current_mappings_5"}},
        {"client.master.db", {"hashes", "namespaces", "subtags", "tags", "subtags_fts4_content"}},
    };
    test::ShownErrors shown_;
};

TEST_F(DatabaseRescue, OneFileComesBackWhole) {
    for (const auto& [file_name, tables] : tables_) {
        SCOPED_TRACE(file_name);
        Close();
        for (const std::string& table : tables) DamageAPageOf(file_name, table);
        RescueOrRemove(file_name);
        Open();
        ExpectThatAllWorks();
        EXPECT_EQ(CountLostTags(), 0);
    }
}

// Each of the mappings and the caches has tags that the other lost.
TEST_F(DatabaseRescue, OfSeveralFilesOnlyTheDamagedPagesAreLost) {
    for (const std::set<std::string>& file_names :
         {std::set<std::string>{"client.mappings.db", "client.caches.db"},
          {"client.db", "client.master.db", "client.mappings.db", "client.caches.db"}}) {
        SCOPED_TRACE(testing::PrintToString(file_names));
        Close();
        for (const std::string& file_name : file_names) {
            DamageAPageOf(file_name, tables_.at(file_name).back());
            Rescue(file_name);
        }
        Open();
        ExpectThatAllWorks();
        EXPECT_EQ(CountLostTags(), 0);
    }
}

}  // namespace
}  // namespace tarvel::client
