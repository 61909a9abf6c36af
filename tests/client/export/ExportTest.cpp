#include <csignal>
#include <fstream>
#include <sys/resource.h>

#include <gmock/gmock.h>

#include "client/core/db_actions/StoredObjectActions.h"
#include "client/core/jobs/DaemonHold.h"
#include "client/core/tag_rules/TagRules.h"
#include "client/media/RegisterMediaObjects.h"
#include "client/media/db_actions/WriteContentUpdates.h"
#include "client/media/export/ExportFolder.h"
#include "client/media/export/ManualExport.h"
#include "client/media/search/FileSearchContext.h"
#include "foundation/base/text/Text.h"
#include "foundation/files/reading/FileHashes.h"
#include "foundation/runtime/system/FileCopies.h"
#include "foundation/runtime/threads/ThreadShutdown.h"
#include "tests/support/ShownErrors.h"
#include "tests/support/client/FileStore.h"

namespace tarvel::client {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

struct NoRules : TagRules {
    Tags CollapseTags(const ServiceKey&, const Tags& tags) const override { return tags; }
    Tags ExpandTags(const ServiceKey&, const Tags& tags) const override { return tags; }
    Tags FilterCensoredTags(const ServiceKey&, const Tags& tags) const override { return tags; }
    Tags FilterExistingTags(const ServiceKey&, const Tags& tags) const override { return tags; }
};

class Export : public FileStore {
protected:
    Export() {
        RegisterMediaObjects();
        auto options = std::make_shared<LegacyOptions>();
        options->delete_to_recycle_bin = false;
        legacy_options_.Store(options);
    }

    MediaResultPtr Add(int number, const std::vector<std::string>& tags = {}) {
        const Bytes content = MakeJpeg(number);
        Import(content);
        const Hash hash = GetHashFromPath(WriteTemp(content));
        for (const std::string& tag : tags) {
            WriteContentUpdatesSynchronous(*db_,
                                           {{DEFAULT_LOCAL_TAG_SERVICE_KEY,
                                             {{CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_ADD, MappingRow{tag, {hash}}}}}});
        }
        return GetMedia(hash);
    }

    bool IsInMyFiles(const MediaResultPtr& media) {
        return !db_->Read(action::filter_hashes, {media->GetHash()}, LOCAL_FILE_SERVICE_KEY).empty();
    }

    std::set<std::string> List() const {
        std::set<std::string> names;
        for (const auto& entry : fs::recursive_directory_iterator(out_.path())) {
            names.insert(entry.path().lexically_relative(out_.path()));
        }
        return names;
    }

    void Store(ExportFolder::Settings settings) {
        if (settings.path.empty()) settings.path = out_.path();
        db_->WriteSynchronous(action::write_serialisable, StoredObject::From(ExportFolder("out", std::move(settings))));
    }

    // Runs the daemon, and returns the folder's settings as they are stored afterwards.
    ExportFolder::Settings RunDaemon() {
        DAEMONCheckExportFolders({*db_, *files_, legacy_options_});
        const auto stored = db_->Read(action::serialisable_named, SERIALISABLE_TYPE_EXPORT_FOLDER, "out", std::nullopt);
        return ExpectSerialisable<ExportFolder>(stored.at(0))->ToTuple();
    }

    static FileSearchContextPtr SearchFor(const std::string& tag) {
        return std::make_shared<FileSearchContext>(LOCAL_FILE_SERVICE_KEY, COMBINED_TAG_SERVICE_KEY,
                                                   Predicates{Predicate(PREDICATE_TYPE_TAG, tag)});
    }

    ManualExport Plan(const std::string& phrase, const std::vector<MediaResultPtr>& files) {
        ManualExport job{.paths = ExportPaths(out_.path(), phrase, ManualExport::MAX_FILE_NAME_BYTES)};
        for (const auto& file : files) job.files.push_back({job.files.size(), file, job.paths.TakeFreePath(*file)});
        return job;
    }

    std::optional<std::string> RunJob(
        ManualExport job, const std::function<void(const std::string&)>& report = [](auto&) {}) {
        return job.Run(*db_, *files_, NoRules(), report);
    }

    test::TemporaryFolder out_;
    test::ShownErrors shown_;
};

TEST_F(Export, PhrasesNameFiles) {
    const auto media = Add(1, {"series:b/c", "series:a", "zebra", "blue"});
    const std::pair<std::string, std::string> cases[] = {
        {"{hash}", media->GetHash().ToHex() + ".jpg"},
        {"[series] - {nn tags}", "a, b_c - blue, zebra.jpg"},
        {"{tags}{other}", "a, b_c, blue, zebra.jpg"},
        {"(series:a)(blue)(red)(series:zebra)", "ablue.jpg"},
        {"[creator]", ".jpg"},
        {"../x.jpg", ".._x.jpg"},
        {std::string(300, 'x'), std::string(240 - 5 - 4, 'x') + ".jpg"},
    };
    for (const auto& [phrase, name] : cases) {
        EXPECT_EQ(name, GenerateExportFilename("/out", *media, ParseExportPhrase(phrase))) << phrase;
    }
    for (const char* phrase : {"[a", "{a", "a(", "{a[b]}"}) EXPECT_THROW(ParseExportPhrase(phrase), ParseException);
    EXPECT_ANY_THROW(GenerateExportFilename(std::string(231, 'x'), *media, {}));

    const ExportPaths paths("/x/./out/", "");
    EXPECT_TRUE(paths.IsInFolder("/x/out/a.jpg"));
    EXPECT_FALSE(paths.IsInFolder("/x/outside/a.jpg"));
    EXPECT_FALSE(paths.IsInFolder("/x/out/../a.jpg"));
}

TEST_F(Export, LongNamesFitTheFileSystemWithTheirTextFiles) {
    std::string tag;
    for (int i = 0; i < 150; ++i) tag += "猫";
    ManualExport job = Plan("{tags}", {Add(1, {tag}), Add(2, {tag})});
    job.txt_tag_service_keys = {DEFAULT_LOCAL_TAG_SERVICE_KEY};
    EXPECT_EQ(std::nullopt, RunJob(job));
    EXPECT_EQ(4u, List().size());
    for (const std::string& name : List()) EXPECT_TRUE(IsValidUTF8(name));

    std::string line;
    std::ifstream(job.files[1].destination.string() + ".txt") >> line;
    EXPECT_EQ(tag, line);
}

TEST_F(Export, AFullDiskStopsAndDeletesOnlyWhatWasWritten) {
    const std::vector files = {Add(1), Add(2), Add(3)};
    ManualExport job = Plan("a", files);
    job.delete_afterwards = true;
    db_->CommitChanges();

    std::signal(SIGXFSZ, SIG_IGN);
    rlimit usual;
    getrlimit(RLIMIT_FSIZE, &usual);
    const rlimit tiny{100, usual.rlim_max};
    const auto failure =
        RunJob(job, [&](const std::string& text) { setrlimit(RLIMIT_FSIZE, text == "2/3" ? &tiny : &usual); });

    EXPECT_THAT(failure.value_or(""), HasSubstr("export file with index 2:"));
    EXPECT_THAT(List(), ElementsAre("a.jpg"));
    EXPECT_FALSE(IsInMyFiles(files[0]));
    EXPECT_TRUE(IsInMyFiles(files[1]) && IsInMyFiles(files[2]));
}

TEST_F(Export, NeitherALinkNorALookAlikeCountsAsTheOnlyCopy) {
    const auto media = Add(1);
    ManualExport job = Plan("a", {media});
    job.symlinks = true;
    ASSERT_EQ(std::nullopt, RunJob(job));
    ASSERT_TRUE(fs::is_symlink(out_ / "a.jpg"));
    const fs::path stored = files_->GetFilePath(media->GetHash());
    WriteFile(out_ / "a (1).jpg", Bytes(std::string(fs::file_size(stored), 'x')));
    fs::last_write_time(out_ / "a (1).jpg", fs::last_write_time(stored));

    job.delete_afterwards = true;
    ASSERT_EQ(std::nullopt, RunJob(job));
    EXPECT_FALSE(fs::is_symlink(out_ / "a (2).jpg"));
    EXPECT_EQ(media->GetHash(), GetHashFromPath(out_ / "a (2).jpg"));
    EXPECT_FALSE(IsInMyFiles(media));

    job.paths = ExportPaths(stored.parent_path(), "{hash}");
    EXPECT_THROW(RunJob(job), VetoException);
}

TEST_F(Export, AFolderRunsWhenItIsDueAndNotHeld) {
    const auto first = Add(1, {"out"});
    Add(2, {"out"});
    Store({.file_search_context = SearchFor("out"), .phrase = "a"});
    {
        DaemonHold hold(DaemonHold::EXPORT_FOLDERS);
        EXPECT_EQ(0, RunDaemon().last_checked);
    }
    EXPECT_EQ(GetNow(), RunDaemon().last_checked);
    EXPECT_THAT(List(), ElementsAre("a.jpg"));
    EXPECT_EQ(first->GetHash(), GetHashFromPath(out_ / "a.jpg"));

    fs::remove(out_ / "a.jpg");
    clock_.Advance(1800);
    RunDaemon();
    EXPECT_THAT(List(), IsEmpty());
    clock_.Advance(1802);
    RunDaemon();
    EXPECT_THAT(List(), ElementsAre("a.jpg"));

    fs::remove(out_ / "a.jpg");
    clock_.Advance(-86400);  // it was wrong
    RunDaemon();
    EXPECT_THAT(List(), ElementsAre("a.jpg"));
}

TEST_F(Export, ADeletingFolderOverwritesNothing) {
    const ExportFolder::Settings settings{
        .delete_from_client_after_export = true, .file_search_context = SearchFor("out"), .phrase = "a"};
    std::vector files = {Add(1, {"out"}), Add(2, {"out"})};
    Store(settings);
    RunDaemon();
    files.push_back(Add(3, {"out"}));
    Store(settings);
    RunDaemon();

    const char* names[] = {"a.jpg", "a (1).jpg", "a (2).jpg"};
    for (size_t i = 0; i < files.size(); ++i) {
        EXPECT_EQ(files[i]->GetHash(), GetHashFromPath(out_ / names[i]));
        EXPECT_FALSE(IsInMyFiles(files[i]));
    }
}

TEST_F(Export, ASynchronisedFolderLosesOnlyItsOwnStrays) {
    const auto media = Add(1, {"out"});
    const test::TemporaryFolder elsewhere;
    WriteFile(elsewhere / "precious", Bytes("x"));
    fs::create_directories(out_ / "old/older");
    WriteFile(out_ / "old/older/\xff.jpg", Bytes("x"));
    fs::create_directory_symlink(elsewhere.path(), out_ / "link");
    fs::create_directory_symlink(out_.path(), out_ / "loop");

    Store({.path = out_.path() / "./",
           .export_type = EXPORT_FOLDER_TYPE_SYNCHRONISE,
           .delete_from_client_after_export = true,
           .file_search_context = SearchFor("out"),
           .phrase = "a"});
    EXPECT_FALSE(RunDaemon().paused);
    EXPECT_THAT(List(), ElementsAre("a.jpg", "link", "loop"));
    EXPECT_TRUE(fs::exists(elsewhere / "precious"));
    EXPECT_TRUE(IsInMyFiles(media));
}

TEST_F(Export, ErrorsPauseAFolder) {
    Add(1);
    const std::pair<ExportFolder::Settings, const char*> cases[] = {
        {{.phrase = "[a"}, "Could not parse that phrase: "},
        {{.path = out_ / "gone"}, "does not exist!"},
        {{.path = folder_.path(), .export_type = EXPORT_FOLDER_TYPE_SYNCHRONISE}, "cannot synchronise"},
        {{.path = location_ / "f00", .export_type = EXPORT_FOLDER_TYPE_SYNCHRONISE}, "cannot synchronise"},
    };
    for (const auto& [settings, message] : cases) {
        Store(settings);
        EXPECT_TRUE(RunDaemon().paused);
        EXPECT_THAT(shown_.Get().back(), HasSubstr(message));
    }
    EXPECT_EQ(1u, ListStore().size());
}

TEST_F(Export, AVersionOneFolderLoads) {
    const std::string search = FileSearchContext(LOCAL_FILE_SERVICE_KEY).DumpToString();
    const auto folder = CreateFromString<ExportFolder>("[16, \"/a\", 1, [1, " + search + ", 900, \"{tags}\", 7]]");
    EXPECT_EQ("[16, \"/a\", 4, [\"/a\", 1, false, " + search + ", true, 900, \"{tags}\", 7, false, false]]",
              folder->DumpToString());
}

}  // namespace
}  // namespace tarvel::client
