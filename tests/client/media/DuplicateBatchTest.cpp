#include <gmock/gmock.h>

#include "client/media/duplicates/DuplicateBatch.h"
#include "tests/support/client/FakeServices.h"

namespace tarvel::client {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class DuplicateBatchTest : public testing::Test {
protected:
    DuplicateBatchTest() { options_.sync_urls_action = CONTENT_MERGE_ACTION_COPY; }

    // Each file has one URL, its name.
    static MediaResultPtr MakeFile(const char* name) {
        auto locations = std::make_shared<LocationsManager>();
        locations->current = {{LOCAL_FILE_SERVICE_KEY, 1}, {COMBINED_LOCAL_FILE_SERVICE_KEY, 1}};
        locations->urls = {name};
        return std::make_shared<MediaResult>(FileInfoManager{1, Hash(name), 1, IMAGE_PNG, 1, 1, {}, {}, {}, {}},
                                             std::make_shared<TagsManager>(ServiceKeysToStatusesToTags(), nullptr),
                                             locations, std::make_shared<RatingsManager>(),
                                             std::make_shared<FileViewingStats>());
    }
    static ContentUpdate GiveURLs(std::set<std::string> urls, const MediaResultPtr& file) {
        return {CONTENT_TYPE_URLS, CONTENT_UPDATE_ADD, URLsRow{std::move(urls), {file->GetHash()}}};
    }
    static ContentUpdate GiveStars(double rating, const MediaResultPtr& file) {
        return {CONTENT_TYPE_RATINGS, CONTENT_UPDATE_ADD, RatingRow{rating, {file->GetHash()}}};
    }
    static void Rate(const MediaResultPtr& file, double rating) {
        file->ProcessContentUpdate(STARS, GiveStars(rating, file));
    }
    bool Advance() { return batch_.Advance(can_show_); }
    bool GoBack() { return batch_.GoBack(can_show_); }
    void KeepOnly(const MediaResultPtr& file) {
        batch_.Decide(DUPLICATE_BETTER, file->GetHash(), options_, false, true, services_);
    }
    std::vector<ContentUpdate> GetLastUpdates(const ServiceKey& service_key) {
        return batch_.GetDecisions().back().updates->at(service_key);
    }

    std::vector<ContentUpdate> GetMergedStars() {
        std::vector<ContentUpdate> all;
        for (const DuplicatePairDecision& decision : batch_.GetDecisions()) {
            const auto stars = decision.updates->find(STARS);
            if (stars != decision.updates->end()) all.insert(all.end(), stars->second.begin(), stars->second.end());
        }
        return all;
    }

    static inline const ServiceKey STARS{"stars"};
    const MediaResultPtr a_ = MakeFile("a"), b_ = MakeFile("b"), c_ = MakeFile("c"), d_ = MakeFile("d");
    const test::FakeServices services_{{{LOCAL_FILE_SERVICE_KEY, LOCAL_FILE_DOMAIN, ""},
                                        {COMBINED_LOCAL_FILE_SERVICE_KEY, COMBINED_LOCAL_FILE, ""},
                                        {STARS, LOCAL_RATING_NUMERICAL, ""}}};
    DuplicateActionOptions options_;
    Hashes gone_;
    const DuplicateBatch::CanShow can_show_ = [this](const MediaResult& file) {
        return !gone_.contains(file.GetHash());
    };
    DuplicateBatch batch_;
};

TEST_F(DuplicateBatchTest, AMergeBuildsOnTheEarlierOnesThatStillStand) {
    batch_ = DuplicateBatch({{a_, c_}, {a_, b_}});
    Advance();
    KeepOnly(a_);
    Advance();
    KeepOnly(c_);
    EXPECT_THAT(GetLastUpdates(COMBINED_LOCAL_FILE_SERVICE_KEY), ElementsAre(GiveURLs({"a", "b"}, c_)));
    EXPECT_THAT(GetLastUpdates(LOCAL_FILE_SERVICE_KEY),
                ElementsAre(ContentUpdate(CONTENT_TYPE_FILES, CONTENT_UPDATE_DELETE, Hashes{a_->GetHash()},
                                          "Deleted in Duplicate Filter (better/worse, worse file deleted).")));
    EXPECT_THAT(a_->GetLocationsManager()->urls, ElementsAre("a"));

    GoBack();
    GoBack();
    Advance();
    batch_.Skip();
    Advance();
    KeepOnly(c_);
    EXPECT_EQ(batch_.GetNumDecisions(), 1);
    EXPECT_THAT(GetLastUpdates(COMBINED_LOCAL_FILE_SERVICE_KEY), ElementsAre(GiveURLs({"a"}, c_)));
}

TEST_F(DuplicateBatchTest, ARatingThatTheUserSetsAfterADecisionStands) {
    options_.rating_actions = {{STARS, CONTENT_MERGE_ACTION_COPY}};
    Rate(b_, 0.6);
    Rate(c_, 0.8);
    batch_ = DuplicateBatch({{a_, c_}, {a_, b_}});
    Advance();
    KeepOnly(a_);
    EXPECT_THAT(GetMergedStars(), ElementsAre(GiveStars(0.6, a_)));
    Rate(a_, 0.2);
    EXPECT_THAT(GetMergedStars(), IsEmpty());
    Advance();
    KeepOnly(a_);
    EXPECT_THAT(GetMergedStars(), ElementsAre(GiveStars(0.8, a_)));
    Rate(a_, 1);
    EXPECT_THAT(GetMergedStars(), IsEmpty());
}

TEST_F(DuplicateBatchTest, PairsOfDeletedFilesAreSkippedUntilTheUserGoesBack) {
    batch_ = DuplicateBatch({{c_, d_}, {b_, d_}, {a_, c_}, {a_, b_}});
    Advance();
    batch_.Decide(DUPLICATE_FALSE_POSITIVE, b_->GetHash(), options_, true, true, services_);
    Advance();
    EXPECT_EQ(batch_.GetCurrentPair(), FilePair(c_, d_));
    EXPECT_EQ(batch_.GetNumProcessed(), 3);

    EXPECT_TRUE(GoBack());
    Advance();
    EXPECT_EQ(batch_.GetCurrentPair(), FilePair(a_, b_));
    EXPECT_EQ(batch_.GetNumUnprocessed(), 3);
    EXPECT_FALSE(GoBack());
    batch_.Skip();
    Advance();
    EXPECT_EQ(batch_.GetCurrentPair(), FilePair(a_, c_));

    batch_ = DuplicateBatch({{a_, b_}});
    gone_ = {b_->GetHash()};
    EXPECT_FALSE(Advance());
    EXPECT_TRUE(batch_.WasAllSkippedAutomatically());
}

TEST_F(DuplicateBatchTest, GoingBackPassesPairsWhoseFilesTheUserDeletedAtOnce) {
    const MediaResultPtr e = MakeFile("e");
    batch_ = DuplicateBatch({{c_, e}, {c_, d_}, {a_, b_}});
    Advance();
    KeepOnly(a_);
    Advance();
    batch_.Skip({d_->GetHash()});
    Advance();
    EXPECT_EQ(batch_.GetCurrentPair(), FilePair(c_, e));
    EXPECT_TRUE(GoBack());
    Advance();
    EXPECT_EQ(batch_.GetCurrentPair(), FilePair(a_, b_));
    KeepOnly(b_);
    Advance();
    EXPECT_EQ(batch_.GetCurrentPair(), FilePair(c_, e));

    gone_ = {b_->GetHash()};
    EXPECT_FALSE(GoBack());
    EXPECT_EQ(batch_.GetNumDecisions(), 0);  // none deletes the other file of a pair that has lost one
}

TEST_F(DuplicateBatchTest, NoFileIsDeletedInFavourOfOneThatHasGoneSince) {
    const MediaResultPtr e = MakeFile("e"), f = MakeFile("f"), g = MakeFile("g"), h = MakeFile("h");
    batch_ = DuplicateBatch({{g, c_}, {g, h}, {e, f}, {c_, d_}, {a_, b_}});
    for (const MediaResultPtr& kept : {a_, c_, e, g}) {
        Advance();
        KeepOnly(kept);
    }
    Advance();
    batch_.Skip({c_->GetHash()});
    gone_ = {a_->GetHash(), f->GetHash()};
    EXPECT_EQ(batch_.DropDecisionsWithoutKeptFile(can_show_), 2);
    std::vector<Hash> kept;
    for (const DuplicatePairDecision& decision : batch_.GetDecisions()) kept.push_back(decision.hash_a);
    EXPECT_THAT(kept, ElementsAre(e->GetHash(), g->GetHash()));
    EXPECT_EQ(batch_.DropDecisionsWithoutKeptFile(can_show_), 0);
}

TEST_F(DuplicateBatchTest, NoFileLosesItsTagsToOneThatHasGoneSince) {
    batch_ = DuplicateBatch({{c_, d_}, {a_, b_}});
    for (const MediaResultPtr& better : {a_, c_}) {
        Advance();
        batch_.Decide(DUPLICATE_BETTER, better->GetHash(), options_, false, false, services_);
    }
    gone_ = {a_->GetHash(), d_->GetHash()};
    EXPECT_EQ(batch_.DropDecisionsWithoutKeptFile(can_show_), 1);
    EXPECT_EQ(batch_.GetDecisions().at(0).hash_a, c_->GetHash());
}

}  // namespace
}  // namespace tarvel::client
