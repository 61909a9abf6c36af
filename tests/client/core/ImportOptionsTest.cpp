// What importers accept, which tags they write, and when they check again.

#include <algorithm>
#include <fstream>

#include <gmock/gmock.h>

#include "client/core/RegisterCoreObjects.h"
#include "client/core/import_options/CheckerOptions.h"
#include "client/core/import_options/FileImportOptions.h"
#include "client/core/import_options/FilenameTaggingOptions.h"
#include "client/core/import_options/TagImportOptions.h"
#include "client/core/services/KnownServices.h"
#include "client/core/tag_rules/TagRules.h"
#include "tests/support/ShownErrors.h"
#include "tests/support/TemporaryFolder.h"
#include "tests/support/TestClock.h"
#include "tests/support/client/FakeServices.h"

namespace tarvel::client {
namespace {

using test::ShownErrors;
using test::TemporaryFolder;
using test::TestClock;
using testing::ElementsAre;
using testing::UnorderedElementsAre;

const ServiceKey LOCAL{"local"}, REPOSITORY{"repository"};

struct Services : test::FakeServices {
    Services() : FakeServices({{LOCAL, LOCAL_TAG, "my tags"}, {REPOSITORY, TAG_REPOSITORY, "their tags"}}) {}
};

// "bad" is another name of "good", whose parent is "parent". Only "old" tags exist; "secret" is censored.
class Rules : public TagRules {
public:
    Tags CollapseTags(const ServiceKey&, const Tags& tags) const override {
        Tags result;
        for (const auto& tag : tags) result.insert(tag == "bad" ? "good" : tag);
        return result;
    }
    Tags ExpandTags(const ServiceKey&, const Tags& tags) const override {
        Tags result = tags;
        if (tags.contains("good")) result.insert("parent");
        return result;
    }
    Tags FilterCensoredTags(const ServiceKey&, const Tags& tags) const override {
        Tags result = tags;
        result.erase("secret");
        return result;
    }
    Tags FilterExistingTags(const ServiceKey& service_key, const Tags& tags) const override {
        if (!Services().FindKnownService(service_key)) throw DataMissing("No such service!");
        return tags.contains("old") ? Tags{"old"} : Tags{};
    }
};

template <class T>
std::shared_ptr<T> Load(int version, const char* info) {
    RegisterCoreObjects();
    return CreateFromSerialisableTuple<T>(ToJsonList(T::SERIALISABLE_TYPE, version, ParseJson(info)));
}

template <class Act>
std::string GetFailure(const Act& act) {
    try {
        act();
    } catch (const VetoException& error) {
        return error.what();
    }
    return "";
}

TEST(FileImportOptions, Limits) {
    FileImportOptions options;
    options.min_size = 1024;
    options.max_size = 10240;
    options.max_gif_size = 5120;
    options.min_resolution = {{10, 10}};
    options.max_resolution = {{100, 100}};
    auto check = [&](int64_t size, Mime mime, std::optional<int64_t> width, std::optional<int64_t> height) {
        return GetFailure([&] { options.CheckFileIsValid(size, mime, width, height); });
    };
    EXPECT_EQ(check(6000, IMAGE_PNG, 10, 100), "");
    EXPECT_EQ(check(6000, IMAGE_PNG, {}, {}), "");
    EXPECT_EQ(check(512, IMAGE_PNG, 50, 50), "File was 512B but the lower limit is 1.0KB.");
    EXPECT_EQ(check(20480, IMAGE_GIF, 50, 50), "File was 20KB but the upper limit is 10KB.");
    EXPECT_EQ(check(6144, IMAGE_GIF, 50, 50), "File was 6.0KB but the upper limit for gifs is 5.0KB.");
    EXPECT_EQ(check(6000, IMAGE_PNG, 9, 50), "File had resolution 9x50 but the lower limit is 10x10");
    EXPECT_EQ(check(6000, IMAGE_PNG, 50, 101), "File had resolution 50x101 but the upper limit is 100x100");

    auto check_download = [&](std::optional<Mime> mime, int64_t size, bool complete) {
        return GetFailure([&] { options.CheckNetworkDownload(mime, size, complete); });
    };
    EXPECT_EQ(check_download({}, 10, false), "");
    EXPECT_EQ(check_download({}, 10, true), "Download was apparently 10B but the lower limit is 1.0KB.");
    EXPECT_EQ(check_download(IMAGE_GIF, 6144, false),
              "Download was at least 6.0KB but the upper limit for gifs is 5.0KB.");
}

TEST(FileImportOptions, PresentationAndSummary) {
    FileImportOptions options;
    EXPECT_EQ(options.GetSummary(),
              "excluding previously deleted\nexcluding decompression bombs\npresenting all files");
    options.presentation = {.new_files = false, .inbox = true, .archive = false};
    EXPECT_FALSE(options.ShouldPresent(STATUS_SUCCESSFUL_AND_NEW, true));
    EXPECT_TRUE(options.ShouldPresent(STATUS_SUCCESSFUL_BUT_REDUNDANT, true));
    EXPECT_FALSE(options.ShouldPresent(STATUS_SUCCESSFUL_BUT_REDUNDANT, false));
    EXPECT_FALSE(options.ShouldPresentIgnorantOfInbox(STATUS_SUCCESSFUL_BUT_REDUNDANT));
    EXPECT_FALSE(options.ShouldNotPresentIgnorantOfInbox(STATUS_SUCCESSFUL_BUT_REDUNDANT));
    EXPECT_TRUE(options.ShouldNotPresentIgnorantOfInbox(STATUS_SUCCESSFUL_AND_NEW));
    EXPECT_FALSE(options.ShouldNotPresentIgnorantOfInbox(STATUS_ERROR));
}

TEST(FileImportOptions, UpdatesOlderVersions) {
    auto options = Load<FileImportOptions>(1, "[true, false, 100, [10, 20]]");
    EXPECT_EQ(
        DumpJson(At(options->GetSerialisableTuple(), 2)),
        "[[false, false, false, false, 100, null, 33554432, [10, 20], null], [true, true], [true, false, false]]");
    EXPECT_THROW(Load<FileImportOptions>(3, "[[], true, [true, true, true]]"), SerialisationException);
}

TEST(TagImportOptions, TagsForEachService) {
    TagImportOptions options;
    options.services[LOCAL].get_tags = true;
    options.services[LOCAL].additional_tags = {"More"};
    options.services[REPOSITORY].get_tags = true;
    options.services[REPOSITORY].only_add_existing_tags = true;
    options.services[ServiceKey("gone")] = options.services[REPOSITORY];
    auto get_tags = [&](ImportStatus status) {
        auto updates =
            options.GetServiceKeysToContentUpdates(status, true, Hash("h"), {"Bad", "old"}, Rules(), Services());
        std::vector<std::string> result;
        for (const auto& [key, service_updates] : updates) {
            for (const auto& update : service_updates) {
                result.push_back((update.GetAction() == CONTENT_UPDATE_ADD ? "add " : "pend ") +
                                 update.GetRow<MappingRow>().tag);
            }
        }
        return result;
    };
    EXPECT_THAT(get_tags(STATUS_SUCCESSFUL_AND_NEW),
                ElementsAre("add good", "add more", "add old", "add parent", "pend old"));
    options.services[LOCAL].apply_to.inbox = false;
    EXPECT_THAT(get_tags(STATUS_SUCCESSFUL_BUT_REDUNDANT), ElementsAre("pend old"));
    EXPECT_THAT(get_tags(STATUS_DELETED), ElementsAre());

    EXPECT_EQ(options.GetSummary(false, Services()),
              "my tags:\n\nall tags\nadditional tags: More\n\ntheir tags:\n\nall tags");
    RegisterCoreObjects();
    EXPECT_EQ(options.Duplicate()->DumpToString(), options.DumpToString());
}

TEST(TagImportOptions, BlacklistKnowsOtherNames) {
    TagImportOptions options;
    options.tag_blacklist = TagFilter({{"good", FILTER_BLACKLIST}, {"page:", FILTER_BLACKLIST}});
    auto check = [&](const std::set<std::string>& tags) {
        return GetFailure([&] { options.CheckBlacklist(tags, Rules()); });
    };
    EXPECT_EQ(check({"a"}), "");
    EXPECT_EQ(check({"a", "bad"}), "good is blacklisted!");
    EXPECT_EQ(check({"page:10", "page:9"}), "page:9, page:10 is blacklisted!");
}

TEST(TagImportOptions, UpdatesOlderVersions) {
    // "6c6f63616c" is the key "local".
    auto options = Load<TagImportOptions>(1, R"([["6c6f63616c", ["creator", ""]], ["aa", ["all namespaces"]]])");
    EXPECT_EQ(options->services.size(), 2);
    const auto& wanted = options->services[LOCAL];
    EXPECT_TRUE(wanted.get_tags);
    EXPECT_THAT(wanted.get_tags_filter.Filter({"a", "creator:a", "series:a"}), UnorderedElementsAre("a", "creator:a"));
    EXPECT_TRUE(options->services[Bytes("\xaa")].get_tags_filter.AllowsEverything());
    EXPECT_EQ(Load<TagImportOptions>(1, R"({"6c6f63616c": ["creator", ""], "aa": ["all namespaces"]})")->DumpToString(),
              options->DumpToString());

    auto service = Load<ServiceTagImportOptions>(1, R"([false, ["creator"], ["x"], true, false, true, false])");
    EXPECT_THAT(service->get_tags_filter.Filter({"a", "creator:a"}), ElementsAre("creator:a"));
    EXPECT_FALSE(service->apply_to.inbox);
}

TEST(FilenameTaggingOptions, TagsFromPathAndTextFile) {
    TemporaryFolder folder;
    // The accent stands apart from its letter, as some systems write it.
    const auto path = folder.path() / "Rene\u0301 author" / "Volume 3 - page 12.jpg";
    std::filesystem::create_directories(path.parent_path());
    std::ofstream(path.string() + ".txt") << "\xEF\xBB\xBF" << "bad\n\n  secret \n";

    FilenameTaggingOptions options;
    options.tags_for_all = {"all"};
    options.load_from_neighbouring_txt_files = true;
    options.add_filename = {true, "title"};
    options.directories[-1] = {true, "creator"};
    options.directories[-3] = {false, "x"};
    options.quick_namespaces = {{"page", "(?<=page )\\d+"}, {"broken", "("}};
    options.regexes = {"(Volume) (\\d)"};
    RegisterCoreObjects();
    EXPECT_THAT(options.Duplicate()->GetTags(LOCAL, path, Rules()),
                ElementsAre("3", "all", "creator:ren\u00e9 author", "good", "page:12", "parent",
                            "title:volume 3 - page 12", "volume"));

    ShownErrors shown;
    std::ofstream(path.string() + ".txt") << std::string(2000, 'a') << "\nfine";
    options = {};
    options.load_from_neighbouring_txt_files = true;
    EXPECT_THAT(options.GetTags(LOCAL, path, Rules()), ElementsAre("___had problem parsing .txt file"));
    EXPECT_THAT(shown.Get(), testing::SizeIs(1));  // the same for each file, so that popups show it once
    // No room for ".txt" after the longest name that a file can have.
    EXPECT_THAT(options.GetTags(LOCAL, folder.path() / std::string(255, 'a'), Rules()), testing::IsEmpty());
}

class Files : public FoundFileTimes {
public:
    explicit Files(std::vector<int64_t> times) : times_(std::move(times)) {}
    std::optional<int64_t> GetEarliestSourceTime() const override {
        return times_.empty() ? std::nullopt : std::optional(*std::ranges::min_element(times_));
    }
    int64_t GetLatestSourceTime() const override { return times_.empty() ? 0 : *std::ranges::max_element(times_); }
    int64_t GetNumNewFilesSince(int64_t since) const override {
        return std::ranges::count_if(times_, [since](int64_t time) { return time >= since; });
    }

private:
    std::vector<int64_t> times_;
};

TEST(CheckerOptions, NextCheckAndDeath) {
    constexpr int64_t HOUR = 3600, DAY = 24 * HOUR, NOW = 100 * DAY;
    TestClock clock(NOW);
    const Files none({});
    const Files some({NOW - 5 * DAY, NOW - 20 * HOUR, NOW - 10 * HOUR, NOW - 2 * HOUR, NOW - HOUR});

    CheckerOptions options;
    EXPECT_EQ(options.GetNextCheckTime(none, 0, {}), 0);
    EXPECT_EQ(options.GetNextCheckTime(none, NOW, {}), NOW + DAY);
    EXPECT_EQ(options.GetNextCheckTime(some, NOW, {}), NOW + DAY);  // eight files at one every six hours
    options.intended_files_per_check = 1;
    EXPECT_EQ(options.GetNextCheckTime(some, NOW, {}), NOW + 6 * HOUR);

    CheckerOptions fixed(1, HOUR, HOUR, {1, DAY});
    EXPECT_EQ(fixed.GetNextCheckTime(some, NOW, NOW - 10000), NOW - 10000 + 3 * HOUR);
    fixed.never_faster_than = fixed.never_slower_than = 0;  // a damaged object
    EXPECT_EQ(fixed.GetNextCheckTime(some, NOW, NOW - 10000), NOW);

    EXPECT_FALSE(options.IsDead(some, NOW));
    EXPECT_FALSE(options.IsDead(none, 0));
    EXPECT_TRUE(options.IsDead(Files({NOW - 5 * DAY}), NOW));
    options.death_file_velocity = {0, DAY};
    EXPECT_FALSE(options.IsDead(Files({NOW - 5 * DAY}), NOW));
    EXPECT_EQ(options.GetPrettyCurrentVelocity(some, NOW), "at last check, found 4 files in previous 1 day");

    auto extreme = Load<CheckerOptions>(1, "[9223372036854775807, -5, 9223372036854775807, [9223372036854775807, 0]]");
    EXPECT_GE(extreme->GetNextCheckTime(some, NOW, {}), NOW);
}

}  // namespace
}  // namespace tarvel::client
