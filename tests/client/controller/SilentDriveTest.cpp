#include <csignal>
#include <fstream>

#include <gmock/gmock.h>

#include "foundation/base/Clock.h"
#include "foundation/files/reading/Sha256.h"
#include "tests/support/SilentDrive.h"
#include "tests/support/controller/ClientAPI.h"
#include "tests/support/web/TestSite.h"

namespace tarvel::client {
namespace {

namespace fs = std::filesystem;

// A library that keeps half of its files on a drive.
class ALibraryWithASilentDrive : public ClientAPI {
protected:
    ALibraryWithASilentDrive() {
        fs::create_directory(drive_);
        WithLibrary([&](TarvelDB& db) {
            for (const auto& [prefix, location] : db.Read(action::client_files_locations)) {
                if (prefix[1] < '8') continue;
                fs::rename(location / prefix, drive_ / prefix);
                db.WriteSynchronous(action::relocate_client_files, prefix, drive_);
            }
        });
    }

    // Returns the hash of the next picture that belongs on the drive, or beside the database.
    std::string Import(bool belongs_on_drive) {
        for (;;) {
            const std::string picture = test::MakeTestPicture(++last_picture_);
            const std::string hash = GetSHA256(Bytes(picture)).ToHex();
            if ((hash[0] >= '8') != belongs_on_drive) continue;
            const fs::path path = files_ / "picture.png";
            std::ofstream(path) << picture;
            EXPECT_EQ(Upload("all", "/add_files/add_file", path).status, 200);
            return hash;
        }
    }
    void Tag(const std::string& hash, const std::string& tag) {
        const JsonMap tags{{"my tags", {tag}}};
        EXPECT_EQ(Post("all", "/add_tags/add_tags", {{"hash", hash}, {"service_names_to_tags", tags}}).status, 200);
    }
    size_t Count(const std::string& tag) {
        return Get("all", "/get_files/search_files", {{"tags", {tag}}}).json.at("file_ids").as_array().size();
    }

    const fs::path drive_ = files_ / "drive";
    int last_picture_ = 0;
};

TEST_F(ALibraryWithASilentDrive, StaysInUseAndLosesNothing) {
    if (!test::SilentDrive(drive_)) GTEST_SKIP() << "may not mount a drive";
    Start();
    const std::string silent_file = Import(true);  // it is not on the disk yet
    {
        const test::SilentDrive silent(drive_);
        const double start = GetNowPrecise();
        Tag(silent_file, "blue");
        Tag(Import(false), "blue");
        EXPECT_EQ(Count("blue"), 2u);
        Stop();
        EXPECT_LT(GetNowPrecise() - start, 50);  // the silence ends by itself after 60
    }
    Start();
    EXPECT_EQ(Count("blue"), 2u);
    Stop();
}

TEST_F(ALibraryWithASilentDrive, MayBeClosedWhileItsStartWaitsForTheDrive) {
    const double start = GetNowPrecise();
    const test::SilentDrive silent(drive_);
    if (!silent) GTEST_SKIP() << "may not mount a drive";
    Start("initialising managers");
    program_->Signal(SIGTERM);
    EXPECT_EQ(program_->AwaitEnd(), 0) << program_->GetOutput();
    EXPECT_LT(GetNowPrecise() - start, 50);  // the silence ends by itself after 60
}

}  // namespace
}  // namespace tarvel::client
