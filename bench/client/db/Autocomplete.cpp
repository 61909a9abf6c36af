// How long the list of matching tags takes at each key stroke, beside the bare statement that finds them.

#include "bench/client/db/LargeLibrary.h"
#include "client/media/db_actions/SearchActions.h"

using namespace tarvel;
using namespace tarvel::client;
using namespace tarvel::client::bench;

namespace {

void FindTags(Sqlite& db, const std::string& text) {
    auto [tag_namespace, subtag] = SplitTag(text);
    if (subtag.empty()) {
        db.QueryList<TagId>("SELECT tag_id FROM tags NATURAL JOIN namespaces WHERE namespace = ?;", tag_namespace);
    } else if (IsComplexWildcard(subtag)) {
        db.QueryList<TagId>("SELECT tag_id FROM subtags CROSS JOIN tags USING (subtag_id) WHERE subtag GLOB ?;",
                            subtag);
    } else {
        db.QueryList<TagId>(
            "SELECT tag_id FROM subtags_fts4 CROSS JOIN tags ON subtag_id = docid WHERE subtag MATCH ?;",
            '"' + subtag + '"');
    }
}

}  // namespace

int main(int argc, char** argv) {
    OpenLibrary db(argc, argv);
    for (const char* text :
         {"kam*", "kami*", "kamit*", "shi*", "shipel*", "series:kam*", "page:1*", "page:", "*pelo*"}) {
        AutocompleteQuery query;
        query.file_service_key = LOCAL_FILE_SERVICE_KEY;
        query.search_text = text;
        size_t found = 0;
        double first = Time([&] { found = db->Read(action::autocomplete_predicates, query).size(); });
        double seconds = TimeBest(5, [&] { found = db->Read(action::autocomplete_predicates, query).size(); });
        double floor = 0;
        db->Run([&](BenchDB& on) { floor = TimeBest(5, [&] { FindTags(on.db_, text); }); });
        PrintFigure((std::string(text) + ": " + std::to_string(found)).c_str(), seconds, floor);
        PrintFigure("    the first time", first);
    }
}
