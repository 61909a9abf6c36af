// How long the list of matching tags takes at each key stroke, beside the bare full-text search.

#include "bench/client/db/LargeLibrary.h"
#include "client/media/SearchActions.h"

using namespace tarvel;
using namespace tarvel::client;
using namespace tarvel::client::bench;

int main(int argc, char** argv) {
    OpenLibrary db(argc, argv);
    for (const char* text :
         {"kam*", "kami*", "kamit*", "shi*", "shipel*", "series:kam*", "page:1*", "page:", "*pelo*"}) {
        AutocompleteQuery query;
        query.file_service_key = LOCAL_FILE_SERVICE_KEY;
        query.search_text = text;
        size_t found = 0;
        double first = Time([&] { found = db->Read(autocomplete_predicates, query).size(); });
        double seconds = TimeBest(5, [&] { found = db->Read(autocomplete_predicates, query).size(); });
        double floor = 0;
        db->Run([&](BenchDB& on) {
            std::string phrase = '"' + SplitTag(text).second + '"';
            floor = TimeBest(
                5, [&] { on.db_.QueryList<int64_t>("SELECT docid FROM subtags_fts4 WHERE subtag MATCH ?;", phrase); });
        });
        PrintFigure((std::string(text) + ": " + std::to_string(found)).c_str(), seconds, floor);
        PrintFigure("    the first time", first);
    }
}
