#include <gmock/gmock.h>

#include "client/core/tag_rules/TagSiblings.h"
#include "client/gui/pages/thumbnails/PageStatus.h"
#include "client/gui/pages/thumbnails/RemoteFileFacts.h"
#include "client/gui/pages/thumbnails/ThumbnailList.h"
#include "client/media/lists/MediaListOptions.h"
#include "tests/support/client/FakeFile.h"
#include "tests/support/client/FakeServices.h"

namespace tarvel::client {
namespace {

using test::FakeFile;
using testing::ElementsAre;

// "kitty" is another name of "cat".
class Siblings : public TagSiblings {
    uint64_t GetGeneration() const override { return 0; }
    std::string CollapseTag(const ServiceKey&, std::string_view tag) const override {
        return std::string(tag == "kitty" ? "cat" : tag);
    }
    StatusesToTags CollapseStatusesToTags(const ServiceKey&, const StatusesToTags& tags) const override {
        StatusesToTags collapsed = tags;
        if (collapsed[CONTENT_STATUS_CURRENT].erase("kitty")) collapsed[CONTENT_STATUS_CURRENT].insert(TagText("cat"));
        return collapsed;
    }
    std::vector<std::string> GetAllSiblings(const ServiceKey&, std::string_view tag) const override {
        return {std::string(tag)};
    }
};

class ThumbnailListTest : public testing::Test, ThumbnailList::Observer {
protected:
    void Add(const std::vector<FakeFile>& files) {
        for (const FakeFile& file : files) list_.AddMediaResults({file.Make(&siblings_)});
    }
    void AddLetters() { Add({{"a"}, {"b"}, {"c"}, {"d"}, {"e"}, {"f"}}); }
    MediaPtr Get(char name) { return *list_.GetMedia({Hash(std::string(1, name))}).begin(); }
    // "b" clicks b, "^b" with ctrl, "+b" with shift; "." is empty space.
    void Click(std::string_view clicks) {
        bool ctrl = false, shift = false;
        for (const char c : clicks) {
            if (c == '^' || c == '+') {
                (c == '^' ? ctrl : shift) = true;
            } else {
                list_.HitMedia(c == '.' ? nullptr : Get(c), std::exchange(ctrl, false), std::exchange(shift, false));
            }
        }
    }
    // The selected entries, the focused one as a capital.
    std::string Selection() {
        std::string names;
        for (const MediaPtr& entry : list_.GetSelectedMedia()) {
            const char name = entry->GetHash().str()[0];
            names += entry == list_.GetFocusedMedia() ? static_cast<char>(std::toupper(name)) : name;
        }
        return names;
    }
    std::string Target(int rows, int columns) { return list_.GetMoveTarget(rows, columns, 2)->GetHash().str(); }
    std::string Status() {
        return GetPrettyPageStatus(list_.GetSortedMedia(), list_.GetSelectedMedia(), services_, options_);
    }

    void OnSelectionChanged(const std::vector<size_t>&) override {}
    void OnFocusChanged() override {}
    void OnMediaRemoved() override {}

    test::FakeServices services_;
    MediaListOptions options_;
    Siblings siblings_;
    ThumbnailList list_{services_, options_, LOCAL_FILE_SERVICE_KEY, *this};
};

TEST_F(ThumbnailListTest, ClicksSelect) {
    AddLetters();
    const std::pair<const char*, const char*> cases[] = {
        {"bd", "D"},     {"+c", "C"},      {"d+b", "Bcd"},   {"a^d+f", "adeF"}, {"b^d", "Bd"}, {"b^d^b", "d"},
        {"b+dc", "bCd"}, {"b^d^d+f", "F"}, {"b+d^.", "bcD"}, {"b+d.", ""},      {"^c", "C"},
    };
    for (const auto& [clicks, expected] : cases) {
        Click(".");
        Click(clicks);
        EXPECT_EQ(Selection(), expected) << clicks;
    }
}

TEST_F(ThumbnailListTest, SelectsOneOfMany) {
    AddLetters();
    Click("b+d");
    list_.SelectOnly(Get('c'));
    EXPECT_EQ(Selection(), "C");
    Click("+e");
    EXPECT_EQ(Selection(), "cdE");
}

TEST_F(ThumbnailListTest, TheKeyboardResumesNextToWhatWasRemoved) {
    AddLetters();
    EXPECT_EQ(Target(0, 1), "b");
    Click("d+e");
    EXPECT_EQ(Target(-1, 0), "c");
    EXPECT_EQ(Target(1, 0), "f");

    list_.Remove(ThumbnailList::IsSelected);
    EXPECT_FALSE(list_.HasSelection());
    EXPECT_EQ(Target(0, -1), "c");
    EXPECT_EQ(Target(0, 1), "f");
    list_.RemoveMediaByHashes({Hash("c")});
    EXPECT_EQ(Target(0, -1), "b");
}

TEST_F(ThumbnailListTest, SelectsByTagsAndTheirSiblings) {
    Add({{.name = "a", .tags = {"cat", "dog"}}, {.name = "b", .tags = {"kitty"}}, {.name = "c", .tags = {"dog"}}});
    Click("c");
    list_.SelectByTags(TagMatch::OR, {"cat"}, siblings_);
    EXPECT_EQ(Selection(), "ab");
    EXPECT_FALSE(list_.GetFocusedMedia());
    list_.SelectByTags(TagMatch::AND, {"cat", "dog"}, siblings_);
    EXPECT_EQ(Selection(), "a");
}

TEST_F(ThumbnailListTest, StatusTexts) {
    EXPECT_EQ(Status(), "0 files");
    Add({{"a"}});
    EXPECT_EQ(Status(), "1 image/jpg - totalling 1.0KB");
    Add({{.name = "b", .inbox = false}, {.name = "c", .mime = IMAGE_PNG, .size = {}}});
    EXPECT_EQ(Status(), "3 images - totalling 2.0KB + some unknown size");
    Click("a+b");
    EXPECT_EQ(Status(), "3 images - 2 image/jpgs selected, 1 in inbox and 1 archived, totalling 2.0KB");
    Click("c");
    EXPECT_THAT(Status(), testing::StartsWith("3 images - 1 selected, unknown size image/png"));
    for (int i = 0; i < 998; ++i) Add({{std::to_string(i)}});
    list_.SelectAll();
    EXPECT_THAT(Status(), testing::StartsWith("1,001 files - 1,001 selected, 1,000 in inbox and 1 archived"));
}

TEST_F(ThumbnailListTest, RemoteFactsFollowLocationsAndPermissions) {
    const ServiceKey own{"own"}, other{"other"}, ipfs{"ipfs"};
    Add({{"a", {COMBINED_LOCAL_FILE_SERVICE_KEY, other}}, {"b", {own, other}}});
    const RemoteFileFacts facts(list_.GetSortedMedia(), {.repositories = {own, other},
                                                         .ipfs = {ipfs},
                                                         .may_upload = {own, other},
                                                         .may_petition = {other},
                                                         .may_resolve = {own}});
    EXPECT_THAT(facts.repositories.current.common, ElementsAre(other));
    EXPECT_THAT(facts.repositories.current.disparate, ElementsAre(own));
    EXPECT_THAT(facts.uploadable, ElementsAre(own));
    EXPECT_THAT(facts.downloadable, ElementsAre(other, own));
    EXPECT_THAT(facts.petitionable, ElementsAre(other));
    EXPECT_THAT(facts.deletable, ElementsAre(own));
    EXPECT_THAT(facts.pinnable, ElementsAre(ipfs));
    EXPECT_THAT(facts.unpinnable, ElementsAre());
}

}  // namespace
}  // namespace tarvel::client
