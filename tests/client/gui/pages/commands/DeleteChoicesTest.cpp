#include <fmt/format.h>
#include <gmock/gmock.h>

#include "client/gui/pages/commands/DeleteChoices.h"
#include "tests/support/client/FakeFile.h"

namespace tarvel::client {
namespace {

using testing::ElementsAre;

const ServiceKey REPOSITORY{"repository"};

std::vector<MediaResultPtr> MakeFiles(int in_my_files, int in_trash) {
    std::vector<MediaResultPtr> files;
    for (int i = 0; i < in_my_files + in_trash; ++i) {
        const ServiceKey& domain = i < in_my_files ? LOCAL_FILE_SERVICE_KEY : TRASH_SERVICE_KEY;
        files.push_back(
            test::FakeFile{std::to_string(i), {domain, COMBINED_LOCAL_FILE_SERVICE_KEY, REPOSITORY}}.Make());
    }
    return files;
}

std::vector<std::string> Texts(const std::vector<DeleteChoice>& choices) {
    std::vector<std::string> texts;
    for (const DeleteChoice& choice : choices) texts.push_back(choice.text);
    return texts;
}

std::vector<std::string> Describe(const DeleteJobs& jobs) {
    std::vector<std::string> lines = {jobs.involves_physical_delete ? "physical" : "not physical"};
    for (const auto& job : jobs.jobs) {
        const auto& [service_key, updates] = *job.begin();
        const auto* advanced = std::get_if<AdvancedRow>(&updates.at(0).GetRow());
        lines.push_back(fmt::format("{} {} {}", service_key.str(),
                                    advanced ? advanced->hashes->size() : updates.at(0).GetHashes().size(),
                                    advanced ? advanced->command : updates.at(0).GetReason()));
    }
    return lines;
}

TEST(DeleteChoices, FollowWhereTheFilesAre) {
    EXPECT_THAT(Texts(GetDeleteChoices(MakeFiles(3, 1), {}, true)),
                ElementsAre("Send these 3 files to the trash?", "Permanently delete this file?",
                            "Permanently delete these 4 files?",
                            "Permanently delete these 4 files and do not save a deletion record?"));
    EXPECT_THAT(Texts(GetDeleteChoices(MakeFiles(0, 2), {}, false)), ElementsAre("Permanently delete these 2 files?"));
    EXPECT_THAT(Texts(GetDeleteChoices(MakeFiles(3, 1), TRASH_SERVICE_KEY, false)),
                ElementsAre("Permanently delete this file?"));
    EXPECT_THAT(GetDeleteChoices(MakeFiles(3, 0), TRASH_SERVICE_KEY, false), testing::IsEmpty());
}

TEST(DeleteChoices, TellOfFilesThatTheTrashCannotHold) {
    std::vector<MediaResultPtr> files = MakeFiles(0, 1);
    for (const char* name : {"a", "b"}) files.push_back(test::FakeFile{.name = name, .size = 1 << 20}.Make());
    EXPECT_EQ(GetTrashWarning(files, 1), "\n\nThe trash holds 1.0MB; the rest will be deleted within the hour.");
    EXPECT_EQ(GetTrashWarning(files, 2), "");
    EXPECT_EQ(GetTrashWarning(files, std::nullopt), "");
}

TEST(DeleteChoices, JobsComeInChunksAndInOrder) {
    const auto choices = GetDeleteChoices(MakeFiles(65, 1), {}, true);
    EXPECT_THAT(Describe(MakeDeleteJobs(choices.at(0), "bad")),
                ElementsAre("not physical", "local files 64 bad", "local files 1 bad"));
    EXPECT_THAT(Describe(MakeDeleteJobs(choices.at(1), "bad")), ElementsAre("physical", "trash 1 bad"));
    EXPECT_THAT(Describe(MakeDeleteJobs(choices.at(2), "bad")),
                ElementsAre("physical", "local files 64 bad", "local files 2 bad", "trash 64 bad", "trash 2 bad"));
    EXPECT_THAT(Describe(MakeDeleteJobs(GetDeleteChoices(MakeFiles(1, 0), {}, true).back(), "bad")),
                ElementsAre("physical", "local files 1 No reason given.", "trash 1 No reason given.",
                            "all local files 1 delete_deleted"));
    EXPECT_THAT(Describe(MakeDeleteJobs(GetDeleteChoices(MakeFiles(70, 0), REPOSITORY, false).at(0), "bad")),
                ElementsAre("not physical", "repository 70 admin"));
}

}  // namespace
}  // namespace tarvel::client
