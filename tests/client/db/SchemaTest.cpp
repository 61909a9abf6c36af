#include "client/db/common/Schema.h"
#include "tests/support/client/ClientDatabase.h"

namespace tarvel::client {
namespace {

class Schema : public ClientDatabase {
protected:
    std::vector<std::string> GetTables(const std::string& schema, const std::string& pattern) {
        std::vector<std::string> names;
        Run([&](TestDB& db) {
            names = db.db_.QueryList<std::string>(
                "SELECT name FROM " + schema + ".sqlite_master WHERE type = 'table' AND name GLOB ? ORDER BY name;",
                pattern);
        });
        return names;
    }
};

TEST_F(Schema, NewDatabaseHasTheBuiltInServicesAndTheirTables) {
    auto services = db_->Read(action::services, {});
    ASSERT_EQ(10u, services.size());
    EXPECT_EQ("all local files", services[0]->GetName());
    EXPECT_EQ("client api", services[9]->GetName());
    EXPECT_EQ(5, Ask<int>("SELECT service_id FROM services WHERE name = 'my tags';"));

    EXPECT_EQ((std::vector<std::string>{"current_mappings_5", "deleted_mappings_5", "pending_mappings_5",
                                        "petitioned_mappings_5"}),
              GetTables("external_mappings", "*"));
    EXPECT_EQ((std::vector<std::string>{"specific_ac_cache_1_5", "specific_ac_cache_2_5", "specific_ac_cache_3_5",
                                        "specific_ac_cache_4_5"}),
              GetTables("external_caches", "specific_ac_*"));
    EXPECT_EQ(std::vector<std::string>{"combined_files_ac_cache_5"}, GetTables("external_caches", "combined*"));
    EXPECT_EQ(1, Ask<int>("SELECT namespace_id FROM namespaces WHERE namespace = '';"));
    // Indexes carry the schema in their name and lie in its file.
    EXPECT_EQ(1, Ask<int>("SELECT 1 FROM external_master.sqlite_master WHERE name = 'local_hashes_md5_index';"));
}

}  // namespace
}  // namespace tarvel::client
