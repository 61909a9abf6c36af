#include "client/gui/manage/tags/MigrateTagsPanel.h"
#include "client/gui/manage/tags/MigrationRules.h"
#include "client/gui/widgets/windows/Frames.h"
#include "foundation/files/tag_archives/TarvelTagPairArchive.h"
#include "foundation/runtime/system/FileCopies.h"
#include "tests/client/gui/manage/tags/TaggingTest.h"

namespace tarvel::client {
namespace {

using testing::ThrowsMessage;

TEST(MigrationRules, OffersOnlyActionsThatChangeSomething) {
    const KnownService local{Bytes("l"), LOCAL_TAG, "l"}, remote{Bytes("r"), TAG_REPOSITORY, "r"};
    const auto ADD = CONTENT_UPDATE_ADD, DELETE = CONTENT_UPDATE_DELETE, CLEAR = CONTENT_UPDATE_CLEAR_DELETE_RECORD;
    const std::pair<MigrationPlan, std::vector<ContentUpdateAction>> cases[] = {
        {{.source = {local}, .destination = {local}}, {DELETE}},
        {{.source = {local}, .destination = {local}, .statuses = {CONTENT_STATUS_DELETED}}, {ADD, CLEAR}},
        {{.source = {remote}, .destination = {local}}, {ADD, DELETE, CLEAR}},
        {{.content_type = CONTENT_TYPE_TAG_PARENTS, .destination = {local}}, {ADD, DELETE}},
        {{.source = {remote}, .destination = {remote}}, {CONTENT_UPDATE_PETITION}},
        {{.source = {local}, .destination = {remote}}, {CONTENT_UPDATE_PEND, CONTENT_UPDATE_PETITION}},
        {{.source = {local}}, {ADD}},
    };
    for (const auto& [plan, actions] : cases) EXPECT_EQ(plan.GetPossibleActions(), actions) << plan.GetTitle();
}

TEST(MigrationRules, RefusesWrongArchives) {
    const TemporaryFolder folder;
    const auto text = folder.path() / "text", empty = folder.path() / "empty", pairs = folder.path() / "pairs";
    WriteFile(text, Bytes(std::string(2000, 'x')));
    WriteFile(empty, {});
    TarvelTagPairArchive(pairs.string()).SetPairType(TAG_PAIR_TYPE_PARENTS);
    const auto vetoes = [](const char* message) { return ThrowsMessage<VetoException>(HasSubstr(message)); };

    for (const auto& path : {text, empty, pairs})
        EXPECT_THAT([&] { CheckSourceArchive(path, CONTENT_TYPE_MAPPINGS); }, vetoes("as a Tarvel Tag Archive!"));
    EXPECT_TRUE(std::filesystem::is_empty(empty));
    EXPECT_THAT([&] { CheckDestinationArchive(text, CONTENT_TYPE_MAPPINGS); }, vetoes("as an Archive!"));
    EXPECT_THAT([&] { CheckDestinationArchive(pairs, CONTENT_TYPE_TAG_SIBLINGS); }, vetoes("not a tag siblings"));
    EXPECT_NO_THROW(CheckSourceArchive(pairs, CONTENT_TYPE_TAG_PARENTS));

    std::filesystem::create_symlink(pairs, folder.path() / "link");
    MigrationPlan plan{.source = {.archive_path = pairs}};
    EXPECT_THAT([&] { plan.Check(); }, vetoes("Please set a path for the destination Tarvel Tag Archive."));
    plan.destination.archive_path = folder.path() / "link";
    EXPECT_THAT([&] { plan.Check(); }, vetoes("the same file"));
}

using MigrateTagsPanelTest = TaggingTest;

TEST_F(MigrateTagsPanelTest, MovesTheTagsOfSomeFilesThroughAnArchive) {
    const ServiceKey remote = AddRepository("remote").key;
    AddTag(client(), "blue", {hashes_[0], hashes_[1]});
    const TemporaryFolder files;
    const auto archive = files.path() / "out.db";
    auto& panel =
        *ShowInFrame<MigrateTagsPanel>(main_frame(), "tag migration", context(), my_tags_.key, Hashes{hashes_[0]});
    CheckLayout(panel);
    enum { CONTENT, SOURCE, STATUS, DESTINATION, ACTION, FILES, HASH_TYPE };
    const auto choice = [&](size_t index) -> wxChoice& { return Find<wxChoice>(panel, index); };
    const auto set_path = [&] {
        AnswerNextChooser({archive});
        Click(panel, "no path set");
        EXPECT_TRUE(WaitFor([&] { return FindControl(panel, "Go!").IsEnabled(); }));
    };
    const auto go = [&](const std::string& title) {
        JobKeyPtr job;
        WindowTasks tasks(&panel);
        tasks.Subscribe(topic::message, [&](const JobKeyPtr& job_key) { job = job_key; });
        AnswerNextDialog("looks good", title);
        AnswerNextDialog("yes", "Last chance");
        Click(panel, "Go!");
        EXPECT_TRUE(WaitFor([&] { return job && job->IsDone(); }));
    };

    Choose(choice(HASH_TYPE), "md5");
    set_path();
    CheckLayout(panel);
    Screenshot(*FindTopLevelWindow("tag migration"), "migrate_tags");
    go("taking current mappings from \"my tags\" for 1 file and adding them to \"out.db\" Tags: all tags");

    Choose(choice(DESTINATION), "remote");
    Choose(choice(SOURCE), "Tarvel Tag Archive");
    Choose(choice(FILES), "all known files");
    set_path();
    EXPECT_THAT(GetTexts(panel), HasSubstr("hash type: md5"));
    go("pending them to");
    EXPECT_THAT(ReadTags(0, remote, CONTENT_STATUS_PENDING), ElementsAre("blue"));
    EXPECT_THAT(ReadTags(1, remote, CONTENT_STATUS_PENDING), IsEmpty());

    AddSibling(client(), "a", "b");
    Choose(choice(CONTENT), "tag siblings");
    Choose(choice(DESTINATION), "remote");
    CheckLayout(panel);
    go("taking current tag siblings from");
    EXPECT_THAT(ReadPairs(CONTENT_TYPE_TAG_SIBLINGS, remote)[CONTENT_STATUS_PENDING], ElementsAre(TagPair("a", "b")));
}

}  // namespace
}  // namespace tarvel::client
