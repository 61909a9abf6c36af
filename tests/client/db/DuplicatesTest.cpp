#include <algorithm>
#include <random>

#include <fmt/format.h>

#include "client/media/db_actions/DuplicateActions.h"
#include "client/media/search/FileSearchContext.h"
#include "client/media/search/Predicate.h"
#include "tests/support/client/ClientDatabase.h"

namespace tarvel::client {

class DuplicatesTest : public ClientDatabase {
protected:
    void Decide(DuplicateType type, int a, int b) {
        db_->WriteSynchronous(action::duplicate_pair_status, {{type, MakeHash(a), MakeHash(b), nullptr}});
    }
    std::set<int> GetRelated(DuplicateType type, int number) {
        auto hashes =
            db_->Read(action::file_duplicate_hashes, {LOCAL_FILE_SERVICE_KEY, MakeHash(number), type, {}, {}});
        EXPECT_EQ(MakeHash(number), hashes.at(0));
        std::set<int> numbers;
        for (size_t i = 1; i < hashes.size(); ++i) numbers.insert(std::stoi(hashes[i].str()));
        return numbers;
    }
    std::map<DuplicateType, int64_t> GetCounts(int number) {
        return db_->Read(action::file_duplicate_info, LOCAL_FILE_SERVICE_KEY, MakeHash(number)).counts;
    }
    bool IsKing(int number) {
        return db_->Read(action::file_duplicate_info, LOCAL_FILE_SERVICE_KEY, MakeHash(number)).is_king;
    }

    // What the header promises of the tables, by plain SQL. Gives the number of rows that break it.
    int64_t CountFaults() {
        const std::string alternates_of =
            "(SELECT alternates_group_id FROM alternate_file_group_members WHERE media_id = ";
        const std::string potential = "SELECT count(*) FROM potential_duplicate_pairs AS pair WHERE ";
        int64_t faults = 0;
        auto count = [&](const std::string& sql) {
            const auto found = Ask<int64_t>(sql + ";");
            EXPECT_EQ(0, found) << sql;
            faults += found;
        };
        for (auto [table, id] :
             {std::pair("potential_duplicate_pairs", "media_id"), std::pair("confirmed_alternate_pairs", "media_id"),
              std::pair("duplicate_false_positives", "alternates_group_id")}) {
            const std::string smaller = std::string("smaller_") + id, larger = std::string("larger_") + id;
            count(fmt::format("SELECT count(*) FROM {} WHERE {} >= {}", table, smaller, larger));
            const std::string groups = std::string(id) == "media_id" ? "duplicate_files" : "alternate_file_groups";
            for (const std::string& side : {smaller, larger}) {
                count(fmt::format("SELECT count(*) FROM {} WHERE {} NOT IN (SELECT {} FROM {})", table, side, id,
                                  groups));
            }
        }
        count(potential +
              "EXISTS (SELECT 1 FROM confirmed_alternate_pairs AS other WHERE other.smaller_media_id = "
              "pair.smaller_media_id AND other.larger_media_id = pair.larger_media_id)");
        count(potential + "EXISTS (SELECT 1 FROM duplicate_false_positives WHERE smaller_alternates_group_id = min(" +
              alternates_of + "pair.smaller_media_id), " + alternates_of +
              "pair.larger_media_id)) AND larger_alternates_group_id = max(" + alternates_of +
              "pair.smaller_media_id), " + alternates_of + "pair.larger_media_id)))");
        count("SELECT count(*) FROM confirmed_alternate_pairs WHERE " + alternates_of + "smaller_media_id) IS NOT " +
              alternates_of + "larger_media_id)");
        count(
            "SELECT count(*) FROM duplicate_files WHERE king_hash_id NOT IN (SELECT hash_id FROM "
            "duplicate_file_members AS member WHERE member.media_id = duplicate_files.media_id)");
        count(
            "SELECT count(*) FROM duplicate_file_members WHERE media_id NOT IN (SELECT media_id FROM duplicate_files)");
        count(
            "SELECT count(*) FROM alternate_file_group_members WHERE media_id NOT IN (SELECT media_id FROM "
            "duplicate_files) OR alternates_group_id NOT IN (SELECT alternates_group_id FROM alternate_file_groups)");
        count(
            "SELECT count(*) FROM alternate_file_groups WHERE alternates_group_id NOT IN (SELECT alternates_group_id "
            "FROM alternate_file_group_members)");
        return faults;
    }

    static FileSearchContextPtr MakeSearch(const std::string& tag = "") {
        auto context = std::make_shared<FileSearchContext>();
        context->SetFileServiceKey(LOCAL_FILE_SERVICE_KEY);
        context->SetTagServiceKey(COMBINED_TAG_SERVICE_KEY);
        if (!tag.empty()) context->SetPredicates({Predicate(PREDICATE_TYPE_TAG, tag)});
        return context;
    }
};

TEST_F(DuplicatesTest, BetterFilesTakeOverWholeGroups) {
    AddFiles(1, 9);
    EXPECT_TRUE(GetRelated(DUPLICATE_MEMBER, 1).empty());
    Decide(DUPLICATE_BETTER, 1, 2);
    Decide(DUPLICATE_WORSE, 3, 1);  // the same, said the other way
    Decide(DUPLICATE_BETTER, 4, 5);
    Decide(DUPLICATE_BETTER, 4, 1);  // the best of a group brings all of it
    EXPECT_EQ((std::set{1, 2, 3, 5}), GetRelated(DUPLICATE_MEMBER, 4));
    EXPECT_EQ((std::set{4}), GetRelated(DUPLICATE_KING, 2));
    EXPECT_EQ((std::map<DuplicateType, int64_t>{{DUPLICATE_MEMBER, 4}}), GetCounts(2));
    EXPECT_TRUE(IsKing(4));
    EXPECT_FALSE(IsKing(1));

    Decide(DUPLICATE_BETTER, 6, 7);
    Decide(DUPLICATE_POTENTIAL, 6, 4);
    Decide(DUPLICATE_BETTER, 6, 2);  // another one comes alone
    EXPECT_EQ((std::set{2, 7}), GetRelated(DUPLICATE_MEMBER, 6));
    EXPECT_EQ((std::set{4}), GetRelated(DUPLICATE_POTENTIAL, 6));
    Decide(DUPLICATE_SAME_QUALITY, 7, 5);
    EXPECT_EQ((std::set{2, 5, 7}), GetRelated(DUPLICATE_MEMBER, 6));
    EXPECT_EQ((std::set{1, 3}), GetRelated(DUPLICATE_MEMBER, 4));

    Decide(DUPLICATE_BETTER, 7, 6);
    EXPECT_TRUE(IsKing(7));
    db_->WriteSynchronous(action::duplicate_set_king, MakeHash(5));
    EXPECT_TRUE(IsKing(5));
    db_->WriteSynchronous(action::remove_duplicates_member,
                          {MakeHash(5)});  // without its best file a group falls apart
    EXPECT_TRUE(GetCounts(7).empty());
    EXPECT_EQ(0, CountFaults());
}

TEST_F(DuplicatesTest, RelationsAreThoseOfGroups) {
    AddFiles(1, 9);
    Decide(DUPLICATE_ALTERNATE, 1, 2);
    Decide(DUPLICATE_ALTERNATE, 2, 3);
    Decide(DUPLICATE_FALSE_POSITIVE, 3, 4);
    EXPECT_EQ((std::set{1, 3}), GetRelated(DUPLICATE_ALTERNATE, 2));
    EXPECT_EQ((std::map<DuplicateType, int64_t>{
                  {DUPLICATE_ALTERNATE, 2}, {DUPLICATE_CONFIRMED_ALTERNATE, 1}, {DUPLICATE_FALSE_POSITIVE, 1}}),
              GetCounts(1));
    EXPECT_EQ((std::set{1, 2, 3}), GetRelated(DUPLICATE_FALSE_POSITIVE, 4));
    Decide(DUPLICATE_POTENTIAL, 4, 1);  // the user has said already that they are not
    Decide(DUPLICATE_POTENTIAL, 1, 2);
    EXPECT_EQ(0, db_->Read(action::potential_duplicates_count, MakeSearch(), true));

    db_->WriteSynchronous(action::clear_false_positive_relations_between_groups, {MakeHash(1), MakeHash(4)});
    Decide(DUPLICATE_POTENTIAL, 4, 1);
    EXPECT_EQ((std::set{4}), GetRelated(DUPLICATE_POTENTIAL, 1));
    db_->WriteSynchronous(action::dissolve_alternates_group, {MakeHash(3)});
    EXPECT_TRUE(GetCounts(1).empty());
    EXPECT_EQ(0, CountFaults());
}

TEST_F(DuplicatesTest, StayConsistentWhateverTheUserDoes) {
    constexpr int NUM_FILES = 25;
    AddFiles(1, NUM_FILES);
    std::mt19937 random(3);
    auto pick = [&] { return MakeHash(static_cast<int>(random() % NUM_FILES) + 1); };
    const DuplicateType types[] = {DUPLICATE_POTENTIAL,      DUPLICATE_POTENTIAL,    DUPLICATE_POTENTIAL,
                                   DUPLICATE_FALSE_POSITIVE, DUPLICATE_SAME_QUALITY, DUPLICATE_ALTERNATE,
                                   DUPLICATE_BETTER,         DUPLICATE_WORSE};
    const WriteAction<void(std::vector<Hash>)>* actions[] = {
        &action::clear_false_positive_relations, &action::clear_false_positive_relations_between_groups,
        &action::dissolve_alternates_group,      &action::dissolve_duplicates_group,
        &action::remove_alternates_member,       &action::remove_duplicates_member,
        &action::remove_potential_pairs};
    for (int step = 0; step < 1500; ++step) {
        if (random() % 8 == 0) {
            db_->WriteSynchronous(*actions[random() % std::size(actions)], {pick(), pick()});
        } else {
            db_->WriteSynchronous(action::duplicate_pair_status,
                                  {{types[random() % std::size(types)], pick(), pick(), nullptr}});
        }
        if (step % 10 == 0) ASSERT_EQ(0, CountFaults()) << step;
    }
}

TEST_F(DuplicatesTest, SimilarFilesBecomePotentialPairs) {
    const std::vector<HashId> ids = AddFiles(1, 5);
    Run([&](TestDB& db) {
        const uint64_t hashes[] = {0, 1, 0b111, 0xffff0000, 0xffff0000};
        for (size_t i = 0; i < ids.size(); ++i) {
            db.perceptual_hashes_.SetFile(ids[i], {Bytes(&hashes[i], sizeof(hashes[i]))});
        }
    });
    auto search = [&](int distance) {
        db_->WriteSynchronous(action::maintain_similar_files_search_for_potential_duplicates, distance, nullptr,
                              std::nullopt);
        return db_->Read(action::potential_duplicates_count, MakeSearch(), true);
    };
    using Status = std::map<std::optional<int>, int64_t>;
    EXPECT_EQ((Status{{std::nullopt, 5}}), db_->Read(action::similar_files_maintenance_status));
    EXPECT_EQ(1, search(0));
    EXPECT_EQ(3, search(2));
    EXPECT_EQ(3, search(1));
    EXPECT_EQ((Status{{2, 5}}), db_->Read(action::similar_files_maintenance_status));

    // What was dissolved is looked for again.
    Decide(DUPLICATE_BETTER, 4, 5);
    EXPECT_EQ(2, search(2));
    db_->WriteSynchronous(action::dissolve_duplicates_group, {MakeHash(4)});
    EXPECT_EQ((Status{{std::nullopt, 2}, {2, 3}}), db_->Read(action::similar_files_maintenance_status));
    EXPECT_EQ(3, search(2));
    db_->WriteSynchronous(action::delete_potential_duplicate_pairs);
    EXPECT_EQ(3, search(2));
}

TEST_F(DuplicatesTest, TheFilterGetsPairsThatDoNotDependOnEachOther) {
    const std::vector<HashId> ids = AddFiles(1, 8);
    for (auto [a, b] : {std::pair(1, 2), {2, 3}, {1, 3}, {3, 4}, {5, 6}, {7, 8}}) Decide(DUPLICATE_POTENTIAL, a, b);
    auto pairs = db_->Read(action::duplicate_pairs_for_filtering, MakeSearch(), true);
    EXPECT_EQ(4u, pairs.size());  // 4 has fewer partners than the others, and leaves 1 and 2

    Run([&](TestDB& db) {
        MappingsChanges changes;
        changes.add = {{db.definitions_.GetTagId("blue"), {ids[4], ids[6], ids[7]}}};
        db.mappings_.UpdateMappings(db.services_.GetServiceId(DEFAULT_LOCAL_TAG_SERVICE_KEY), changes);
    });
    auto blue = MakeSearch("blue");
    EXPECT_EQ(1, db_->Read(action::potential_duplicates_count, blue, true));
    EXPECT_EQ(2, db_->Read(action::potential_duplicates_count, blue, false));
    pairs = db_->Read(action::duplicate_pairs_for_filtering, blue, true);
    EXPECT_EQ((std::vector{std::pair(MakeHash(7), MakeHash(8))}), pairs);
    auto random = db_->Read(action::random_potential_duplicate_hashes, blue, true);
    std::ranges::sort(random);
    EXPECT_EQ((std::vector{MakeHash(7), MakeHash(8)}), random);
    EXPECT_TRUE(db_->Read(action::random_potential_duplicate_hashes, MakeSearch("red"), true).empty());

    // Only groups with a file in the domain count.
    Run([&](TestDB& db) { db.files_.DeleteFiles(db.services_.GetServiceId(LOCAL_FILE_SERVICE_KEY), {ids[7]}); });
    EXPECT_EQ(5, db_->Read(action::potential_duplicates_count, MakeSearch(), true));
    EXPECT_TRUE(GetCounts(7).empty());
}

}  // namespace tarvel::client
