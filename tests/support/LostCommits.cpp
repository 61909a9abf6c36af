#include "tests/support/LostCommits.h"

#include <atomic>
#include <sqlite3.h>

namespace tarvel::test {

namespace {

std::atomic<int> num_left = 0;

int MustFail(void*) {
    return num_left > 0 && num_left-- > 0;
}

int WatchCommits(sqlite3* connection, const char**, const sqlite3_api_routines*) {
    sqlite3_commit_hook(connection, MustFail, nullptr);
    return SQLITE_OK;
}

const int registered = sqlite3_auto_extension(reinterpret_cast<void (*)()>(WatchCommits));  // before any is opened

}  // namespace

void LoseCommits(int number) {
    num_left = registered == SQLITE_OK ? number : 0;
}

}  // namespace tarvel::test
