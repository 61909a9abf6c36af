#include "client/db/maintenance/FileMaintenanceJobs.h"
#include "client/media/db_actions/DuplicateActions.h"
#include "tests/support/TestClock.h"
#include "tests/support/client/ClientDatabase.h"

namespace tarvel::client {
namespace {

class FileMaintenanceJobsTest : public ClientDatabase {
protected:
    using Counts = std::map<FileMaintenanceJobType, int64_t>;
};

TEST_F(FileMaintenanceJobsTest, DueJobsComeInTheirOrder) {
    test::TestClock clock;
    auto hash_ids = AddFiles(1, 300);
    db_->WriteSynchronous(action::file_maintenance_add_jobs, hash_ids, REGENERATE_FILE_DATA_JOB_REFIT_THUMBNAIL, 0);
    db_->WriteSynchronous(action::file_maintenance_add_jobs_hashes, {MakeHash(1)},
                          REGENERATE_FILE_DATA_JOB_FORCE_THUMBNAIL, 0);
    db_->WriteSynchronous(action::file_maintenance_add_jobs, {hash_ids[5]}, REGENERATE_FILE_DATA_JOB_FILE_METADATA,
                          GetNow() + 10);
    Counts counts = {{REGENERATE_FILE_DATA_JOB_REFIT_THUMBNAIL, 299}, {REGENERATE_FILE_DATA_JOB_FORCE_THUMBNAIL, 1}};
    EXPECT_EQ(counts, db_->Read(action::file_maintenance_get_job_counts));
    auto job = db_->Read(action::file_maintenance_get_job, {});
    ASSERT_TRUE(job);
    EXPECT_EQ(REGENERATE_FILE_DATA_JOB_REFIT_THUMBNAIL, job->second);
    EXPECT_EQ(256u, job->first.size());

    clock.Advance(20);
    EXPECT_EQ(std::pair(std::vector{MakeHash(6)}, REGENERATE_FILE_DATA_JOB_FILE_METADATA),
              db_->Read(action::file_maintenance_get_job, {}));
    EXPECT_EQ(REGENERATE_FILE_DATA_JOB_FORCE_THUMBNAIL,
              db_->Read(action::file_maintenance_get_job, {REGENERATE_FILE_DATA_JOB_FORCE_THUMBNAIL})->second);
    for (auto type : {REGENERATE_FILE_DATA_JOB_REFIT_THUMBNAIL, REGENERATE_FILE_DATA_JOB_FORCE_THUMBNAIL}) {
        db_->WriteSynchronous(action::file_maintenance_cancel_jobs, type);
    }
    // Its file's hash is lost: it must not come back for ever.
    Execute("DELETE FROM hashes;");
    Run([](TestDB& db) { db.definitions_.ForgetCached(); });
    EXPECT_EQ(std::nullopt, db_->Read(action::file_maintenance_get_job, {}));
    EXPECT_EQ(Counts(), db_->Read(action::file_maintenance_get_job_counts));
    Close();  // its thread looks at the clock
}

TEST_F(FileMaintenanceJobsTest, ResultsAreRecorded) {
    HashId hash_id = AddFiles(1, 1)[0];
    Hash hash = MakeHash(1);
    auto clear = [&](FileMaintenanceJobType type, FinishedMaintenanceJob::Data data) {
        db_->WriteSynchronous(action::file_maintenance_add_jobs, {hash_id}, type, 0);
        db_->WriteSynchronous(action::file_maintenance_clear_jobs,
                              {{.hash = hash, .job_type = type, .data = std::move(data)}});
    };
    clear(REGENERATE_FILE_DATA_JOB_FILE_METADATA, FileInfo{.size = 5, .mime = IMAGE_JPEG, .width = 7});
    EXPECT_EQ(7, Ask<int>("SELECT width FROM files_info WHERE size = 5;"));
    EXPECT_EQ(
        (Counts{{REGENERATE_FILE_DATA_JOB_OTHER_HASHES, 1}, {REGENERATE_FILE_DATA_JOB_FILE_MODIFIED_TIMESTAMP, 1}}),
        db_->Read(action::file_maintenance_get_job_counts));

    clear(REGENERATE_FILE_DATA_JOB_OTHER_HASHES,
          FileHashes{.sha256 = hash, .md5 = Bytes("1"), .sha1 = Bytes("2"), .sha512 = Bytes("3")});
    clear(REGENERATE_FILE_DATA_JOB_FILE_MODIFIED_TIMESTAMP, FinishedMaintenanceJob::ModifiedTimestamp{123});
    EXPECT_EQ(Counts(), db_->Read(action::file_maintenance_get_job_counts));
    EXPECT_EQ(123, Ask<int>("SELECT file_modified_timestamp FROM file_modified_timestamps;"));
    EXPECT_EQ(1, Ask<int>("SELECT count(*) FROM local_hashes WHERE md5 = x'31';"));

    clear(REGENERATE_FILE_DATA_JOB_CHECK_SIMILAR_FILES_MEMBERSHIP,
          FinishedMaintenanceJob::SimilarFilesMembership{true});
    EXPECT_EQ((Counts{{REGENERATE_FILE_DATA_JOB_SIMILAR_FILES_METADATA, 1}}),
              db_->Read(action::file_maintenance_get_job_counts));
    for (const char* perceptual_hash : {"12345678", "abcdefgh"}) {
        clear(REGENERATE_FILE_DATA_JOB_SIMILAR_FILES_METADATA,
              FinishedMaintenanceJob::PerceptualHashes{Bytes(perceptual_hash)});
    }
    EXPECT_EQ("abcdefgh", Ask<std::string>("SELECT phash FROM shape_perceptual_hash_map JOIN shape_perceptual_hashes "
                                           "USING (phash_id);"));
    clear(REGENERATE_FILE_DATA_JOB_CHECK_SIMILAR_FILES_MEMBERSHIP,
          FinishedMaintenanceJob::SimilarFilesMembership{false});
    EXPECT_EQ(0, Ask<int>("SELECT count(*) FROM shape_search_cache;"));
}

TEST_F(FileMaintenanceJobsTest, OnlyWhatWasSearchableLosesItsRelations) {
    const auto hash_ids = AddFiles(1, 4);
    for (int better : {1, 3}) {
        db_->WriteSynchronous(action::duplicate_pair_status,
                              {{DUPLICATE_BETTER, MakeHash(better), MakeHash(better + 1), nullptr}});
    }
    Run([&](TestDB& db) { db.perceptual_hashes_.SetFile(hash_ids[3], {Bytes("12345678")}); });
    // The user related the two films by hand. The last file was a picture until its type was read again.
    for (int film_or_former_picture : {1, 2, 4}) {
        db_->WriteSynchronous(action::file_maintenance_clear_jobs,
                              {{.hash = MakeHash(film_or_former_picture),
                                .job_type = REGENERATE_FILE_DATA_JOB_CHECK_SIMILAR_FILES_MEMBERSHIP,
                                .data = FinishedMaintenanceJob::SimilarFilesMembership{false}}});
    }
    EXPECT_EQ("1 2 3", Ask<std::string>("SELECT group_concat(hash_id, ' ') FROM (SELECT hash_id FROM "
                                        "duplicate_file_members ORDER BY hash_id);"));
    EXPECT_EQ(0, Ask<int>("SELECT count(*) FROM shape_search_cache;"));
    EXPECT_EQ(0, Ask<int>("SELECT count(*) FROM shape_perceptual_hash_map;"));
}

}  // namespace
}  // namespace tarvel::client
