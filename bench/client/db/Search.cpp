// How long searches of a large library take, each beside the bare statement for its files.

#include "bench/client/db/LargeLibrary.h"
#include "client/core/jobs/JobKey.h"
#include "client/media/db_actions/SearchActions.h"
#include "client/media/search/FileSearchContext.h"

using namespace tarvel;
using namespace tarvel::client;
using namespace tarvel::client::bench;

int main(int argc, char** argv) {
    OpenLibrary db(argc, argv);

    auto run = [&](const char* name, Predicates predicates, const std::string& floor_sql = "") {
        FileQuery query;
        query.context = std::make_shared<const FileSearchContext>(LOCAL_FILE_SERVICE_KEY, COMBINED_TAG_SERVICE_KEY,
                                                                  std::move(predicates));
        size_t found = 0;
        double seconds = TimeBest(5, [&] { found = db->Read(action::file_query_ids, query).size(); });
        double floor = 0;
        if (!floor_sql.empty()) {
            db->Run([&](BenchDB& on) { floor = TimeBest(5, [&] { on.db_.QueryList<HashId>(floor_sql); }); });
        }
        PrintFigure((std::string(name) + ": " + std::to_string(found)).c_str(), seconds, floor);
    };
    auto tag = [](std::string text, bool inclusive = true) {
        return Predicate(PREDICATE_TYPE_TAG, std::move(text), inclusive);
    };
    const std::string by_tag =
        "SELECT hash_id FROM external_caches.specific_current_mappings_cache_2_5 WHERE tag_id = ";
    run("a tag on 1,000 files", {tag(TAG_ON_1000)}, by_tag + "2;");
    run("a tag on 100,000 files", {tag(TAG_ON_100000)}, by_tag + "1;");
    run("both tags", {tag(TAG_ON_100000), tag(TAG_ON_1000)});
    run("one without the other", {tag(TAG_ON_100000), tag(TAG_ON_1000, false)});
    run("a tag in the inbox", {tag(TAG_ON_100000), SYSTEM_PREDICATE_INBOX});
    run("a tag and a size",
        {tag(TAG_ON_100000), Predicate(PREDICATE_TYPE_SYSTEM_SIZE, UnitTest{Comparison::MORE, 2, 1048576})});
    run("everything", {Predicate(PREDICATE_TYPE_SYSTEM_EVERYTHING)},
        "SELECT hash_id FROM current_files WHERE service_id = 2;");
    run("the inbox", {SYSTEM_PREDICATE_INBOX}, "SELECT hash_id FROM file_inbox;");
    run("large videos", {Predicate(PREDICATE_TYPE_SYSTEM_MIME, Mimes{VIDEO_WEBM}),
                         Predicate(PREDICATE_TYPE_SYSTEM_SIZE, UnitTest{Comparison::MORE, 4, 1048576})});
    run("a namespace", {Predicate(PREDICATE_TYPE_NAMESPACE, "page")});
    run("a wildcard", {Predicate(PREDICATE_TYPE_WILDCARD, "kami*")});
    run("a wildcard with its star in front", {Predicate(PREDICATE_TYPE_WILDCARD, "*shipel")});
    run("untagged", {Predicate(PREDICATE_TYPE_SYSTEM_NUM_TAGS, NumberTest{Comparison::EQUAL, 0})});
    run("more than 60 tags", {Predicate(PREDICATE_TYPE_SYSTEM_NUM_TAGS, NumberTest{Comparison::MORE, 60})});
    run("one tag or another", {Predicate::Or({tag(TAG_ON_100000), tag(TAG_ON_1000)})});

    // The longest of them, cancelled on its way.
    FileQuery query;
    query.context = std::make_shared<const FileSearchContext>(
        LOCAL_FILE_SERVICE_KEY, COMBINED_TAG_SERVICE_KEY,
        Predicates{Predicate(PREDICATE_TYPE_SYSTEM_NUM_TAGS, NumberTest{Comparison::MORE, 60})});
    double worst = 0;
    for (int wait = 20; wait < 500; wait += 37) {
        query.job_key = std::make_shared<JobKey>(JobKeyOptions{.cancellable = true});
        double cancelled = 0;
        std::thread canceller([&] {
            std::this_thread::sleep_for(std::chrono::milliseconds(wait));
            cancelled = GetNowPrecise();
            query.job_key->Cancel();
        });
        db->Read(action::file_query_ids, query);
        double end = GetNowPrecise();
        canceller.join();
        worst = std::max(worst, end - cancelled);
    }
    PrintFigure("from cancel to end, the longest", worst);
}
