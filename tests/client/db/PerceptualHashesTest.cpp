#include <algorithm>
#include <random>

#include "client/db/similarity/PerceptualHashes.h"
#include "client/media/db_actions/DuplicateActions.h"
#include "tests/support/client/ClientDatabase.h"

namespace tarvel::client {

class PerceptualHashesTest : public ClientDatabase {
protected:
    static Bytes ToBytes(uint64_t bits) { return Bytes(&bits, sizeof(bits)); }

    // Pictures come in families that look alike.
    uint64_t MakeHash() {
        if (family_left_-- == 0) {
            family_ = random_();
            family_left_ = 20;
        }
        uint64_t bits = family_;
        for (int i = 0; i < 4; ++i) bits ^= uint64_t{1} << (random_() % 64);
        return bits;
    }

    void SetFile(TestDB& db, HashId hash_id, const std::vector<uint64_t>& hashes) {
        std::vector<Bytes> bytes;
        for (uint64_t bits : hashes) bytes.push_back(ToBytes(bits));
        db.perceptual_hashes_.SetFile(hash_id, bytes);
        files_[hash_id] = hashes;
    }

    // By a look at every file.
    std::vector<std::pair<HashId, int>> SearchPlainly(HashId wanted, int max_distance) {
        std::vector<std::pair<HashId, int>> found;
        for (const auto& [hash_id, hashes] : files_) {
            int distance = 65;
            for (uint64_t a : hashes) {
                for (uint64_t b : files_[wanted]) distance = std::min(distance, GetDistance(a, b));
            }
            if (distance <= max_distance) found.emplace_back(hash_id, distance);
        }
        return found;
    }

    void CheckSearches(TestDB& db) {
        for (int i = 0; i < 30; ++i) {
            const HashId hash_id = std::next(files_.begin(), static_cast<int>(random_() % files_.size()))->first;
            const int distance = static_cast<int>(random_() % 20);
            db.perceptual_hashes_.ForgetCached();
            auto expected = SearchPlainly(hash_id, distance);
            EXPECT_EQ(expected, db.perceptual_hashes_.Search(hash_id, distance)) << distance;  // the tree
            for (int again = 0; again < 9; ++again) db.perceptual_hashes_.Search(hash_id, 64);
            EXPECT_EQ(expected, db.perceptual_hashes_.Search(hash_id, distance)) << distance;  // the index in memory
        }
    }

    struct Branch {
        std::vector<uint64_t> hashes;
    };
    Branch CheckTree(TestDB& db, int64_t id, std::optional<int64_t> parent_id) {
        using OptionalId = std::optional<int64_t>;
        auto [phash, parent, radius, inner_id, inner, outer_id, outer] =
            db.db_
                .QueryOne<Bytes, OptionalId, OptionalId, OptionalId, int64_t, OptionalId, int64_t>(
                    "SELECT phash, parent_id, radius, inner_id, inner_population, outer_id, outer_population FROM "
                    "shape_vptree CROSS JOIN shape_perceptual_hashes USING (phash_id) WHERE phash_id = ?;",
                    id)
                .value();
        EXPECT_EQ(parent_id, parent);
        const uint64_t bits = ToBits(phash);
        Branch all{{bits}};
        auto check = [&](OptionalId child_id, int64_t population, bool is_inner) {
            Branch branch;
            if (child_id) branch = CheckTree(db, *child_id, id);
            EXPECT_EQ(population, static_cast<int64_t>(branch.hashes.size()));
            for (uint64_t other : branch.hashes) {
                EXPECT_EQ(is_inner, GetDistance(bits, other) <= radius.value());
                all.hashes.push_back(other);
            }
        };
        check(inner_id, inner, true);
        check(outer_id, outer, false);
        return all;
    }
    void CheckTree(TestDB& db) {
        auto root_id = db.db_.QueryList<int64_t>("SELECT phash_id FROM shape_vptree WHERE parent_id IS NULL;");
        ASSERT_EQ(1u, root_id.size());
        EXPECT_EQ(db.db_.QueryOne<int64_t>("SELECT count(*) FROM shape_perceptual_hashes;"),
                  static_cast<int64_t>(CheckTree(db, root_id[0], std::nullopt).hashes.size()));
    }

    std::mt19937_64 random_{7};
    uint64_t family_ = 0;
    int family_left_ = 0;
    std::map<HashId, std::vector<uint64_t>> files_;
};

TEST_F(PerceptualHashesTest, AreFoundHoweverTheTreeGrew) {
    const std::vector<HashId> ids = AddFiles(1, 600);
    Run([&](TestDB& db) {
        EXPECT_TRUE(db.perceptual_hashes_.Search(ids[0], 8).empty());
        for (HashId hash_id : ids) {
            std::vector<uint64_t> hashes = {MakeHash()};
            if (hash_id % 10 == 0) hashes.push_back(MakeHash());
            SetFile(db, hash_id, hashes);
        }
        CheckTree(db);
        CheckSearches(db);
        SetFile(db, ids[0], {MakeHash()});  // the index learns of it
        EXPECT_EQ(SearchPlainly(ids[0], 4), db.perceptual_hashes_.Search(ids[0], 4));
    });
    db_->WriteSynchronous(action::maintain_similar_files_tree, nullptr, std::nullopt);
    Run([&](TestDB& db) {
        EXPECT_EQ(0, db.db_.QueryOne<int64_t>("SELECT count(*) FROM shape_maintenance_branch_regen;"));
        CheckTree(db);
        CheckSearches(db);
        // Whole families go, and others look different now.
        db.perceptual_hashes_.DeleteFiles({ids.begin() + 100, ids.begin() + 250});
        for (size_t i = 100; i < 250; ++i) files_.erase(ids[i]);
        for (size_t i = 300; i < 330; ++i) SetFile(db, ids[i], {MakeHash()});
        // Left over from a tree that was lost: must not be waited for.
        db.db_.Execute("INSERT INTO shape_maintenance_branch_regen VALUES (999999);");
    });
    db_->WriteSynchronous(action::maintain_similar_files_tree, nullptr, std::nullopt);
    Run([&](TestDB& db) {
        CheckTree(db);
        CheckSearches(db);
        std::set<uint64_t> used;
        for (const auto& [hash_id, hashes] : files_) used.insert(hashes.begin(), hashes.end());
        EXPECT_EQ(static_cast<int64_t>(used.size()),
                  db.db_.QueryOne<int64_t>("SELECT count(*) FROM shape_perceptual_hashes;"));
    });
    db_->WriteSynchronous(action::regenerate_similar_files);
    Run([&](TestDB& db) {
        CheckTree(db);
        CheckSearches(db);
    });
}

TEST_F(PerceptualHashesTest, AreFoundAfterTheTreeWasLost) {
    const std::vector<HashId> ids = AddFiles(1, 50);
    Run([&](TestDB& db) {
        for (HashId hash_id : ids) SetFile(db, hash_id, {MakeHash()});
    });
    Execute("DROP TABLE shape_vptree;");
    Open();
    Run([&](TestDB& db) {
        CheckTree(db);
        CheckSearches(db);
    });
}

TEST_F(PerceptualHashesTest, AFailedJobLeavesNoHashesInMemory) {
    const std::vector<HashId> ids = AddFiles(1, 2);
    Run([&](TestDB& db) { SetFile(db, ids[0], {0}); });
    EXPECT_ANY_THROW(Run([&](TestDB& db) {
        db.perceptual_hashes_.SetFile(ids[1], {ToBytes(1)});
        EXPECT_EQ(2u, db.perceptual_hashes_.Search(ids[0], 5).size());
        throw DataMissing("fails");
    }));
    Run([&](TestDB& db) {
        SetFile(db, ids[1], {~uint64_t{0}});  // gets the id that the other one had
        EXPECT_EQ(1u, db.perceptual_hashes_.Search(ids[0], 5).size());
    });
}

}  // namespace tarvel::client
