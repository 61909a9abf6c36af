// The search page on the large library: from a key stroke to its list, from a search to its grid, and the tags of the
// selection. The floors are the database's reads. The first argument is the number of files.

#include <fmt/format.h>

#include "bench/client/db/LargeLibrary.h"
#include "client/controller/Boot.h"
#include "client/core/tag_rules/TagSiblingsManager.h"
#include "client/gui/pages/notebook/Page.h"
#include "client/gui/pages/sidebars/ManagementPanelQuery.h"
#include "client/gui/pages/thumbnails/MediaPanelThumbnails.h"
#include "client/gui/widgets/tags/AutoCompleteDropdownTagsRead.h"
#include "client/gui/widgets/tags/ListBoxTagsAC.h"
#include "client/gui/widgets/tags/ListBoxTagsActiveSearchPredicates.h"
#include "client/gui/widgets/tags/ListBoxTagsSelection.h"
#include "client/media/db_actions/FileActions.h"
#include "foundation/base/Collections.h"
#include "tests/support/gui/Controls.h"
#include "tests/support/gui/TestClient.h"
#include "tests/support/gui/Toolkit.h"

namespace tarvel::client::bench {
namespace {

constexpr double PATIENCE = 600;  // seconds

class SearchBench {
public:
    explicit SearchBench(test::TestClient& client)
        : client_(client),
          db_(client.context().db()),
          page_(test::Find<Page>(*wxTheApp->GetTopWindow())),
          panel_(test::Find<ManagementPanelQuery>(page_)),
          box_(*panel_.GetSearchBox()),
          selection_tags_(test::Find<ListBoxTagsSelection>(page_)) {}

    void KeyStrokes() {
        for (const char* text : {"ro", "romi", "tenka", "creator:shi"}) {
            const AutocompleteEntry entry =
                ParseReadEntry(text, COMBINED_TAG_SERVICE_KEY, client_.context().tag_siblings());
            const bool exact = ShouldDoExactSearch(entry.cache_text, 2);
            const double floor = TimeBest(2, [&] {
                db_.Read(action::autocomplete_predicates, {.file_service_key = LOCAL_FILE_SERVICE_KEY,
                                                           .search_text = exact ? text : entry.search_text,
                                                           .exact_match = exact,
                                                           .add_namespaceless = true,
                                                           .collapse_siblings = true});
            });
            Type("");
            PrintKeyStroke("database", text, floor);
        }
        PrintKeyStroke("cache", "creator:shik");
        Type("");
    }

    void Search(const std::string& tag) {
        const Predicate predicate(PREDICATE_TYPE_TAG, tag);
        FileQuery query;
        query.context = box_.GetFileSearchContext({predicate});
        double floor = std::numeric_limits<double>::infinity();
        for (int round = 0; round < 2; ++round) {
            std::vector<std::vector<MediaResultPtr>> results;  // freed outside the measurement
            floor = std::min(floor, Time([&] {
                                 for (auto& chunk : SplitListIntoChunks(db_.Read(action::file_query_ids, query), 256)) {
                                     results.push_back(db_.Read(action::media_results_from_ids, std::move(chunk)));
                                 }
                             }));
        }

        auto& search = test::Find<ListBoxTagsActiveSearchPredicates>(page_);
        const double seconds = Time([&] {
            search.EnterPredicates({predicate});
            Wait([&] { return page_.GetMediaPanel()->GetNumFiles() > 0; });
            page_.Update();
        });
        auto& grid = test::Find<MediaPanelThumbnails>(page_);
        PrintFigure(fmt::format("a search of {} files on screen", grid.GetNumFiles()).c_str(), seconds, floor);
        Print("  then its tags, counted by a worker", [&] { WaitForTags(); });
        Print("  select one file, with its tags", [&] {
            grid.list().HitMedia(grid.GetSortedMedia().front(), false, false);
            WaitForTags();
        });
        Print("  select all, with their tags", [&] {
            grid.list().SelectAll();
            WaitForTags();
        });
        PrintKeyStroke("page", "romi");
        PrintKeyStroke("page, cache", "romik");
        Type("");

        search.EnterPredicates({predicate});
        Wait([&] { return page_.GetMediaPanel()->GetNumFiles() == 0; });
        client_.Settle();
    }

private:
    static void Wait(const std::function<bool()>& condition) {
        if (!test::WaitFor(condition, PATIENCE)) throw std::runtime_error("The search page did not answer.");
    }
    static void Print(const std::string& name, const std::function<void()>& work) {
        PrintFigure(name.c_str(), Time(work));
    }

    void WaitForTags() {
        test::RunPostedCalls();  // the grid publishes its selection after the current event
        Wait([&] { return !client_.context().publisher().WorkToDo() && !selection_tags_.IsCounting(); });
        selection_tags_.Update();
    }

    void Type(const std::string& text) {
        box_.GetTextCtrl()->SetValue(text);
        Wait([&] { return !box_.IsFetching(); });
        box_.GetSearchResultsList()->Update();
    }

    void PrintKeyStroke(std::string_view source, const std::string& text, double floor = 0) {
        const double seconds = Time([&] { Type(text); });
        PrintFigure(
            fmt::format("typing \"{}\": {} rows ({})", text, box_.GetSearchResultsList()->size(), source).c_str(),
            seconds, floor);
    }

    test::TestClient& client_;
    TarvelDB& db_;
    Page& page_;
    ManagementPanelQuery& panel_;
    AutoCompleteDropdownTagsRead& box_;
    ListBoxTagsSelection& selection_tags_;
};

}  // namespace
}  // namespace tarvel::client::bench

int main(int argc, char** argv) {
    using namespace tarvel;
    using namespace tarvel::client::bench;
    client::RegisterClientObjects();
    const LibraryCopy library(GetLargeLibrary(argc, argv));
    test::StartToolkit(1920, 1080);
    {
        test::TestClient client(library.GetFolder());
        SearchBench bench(client);
        bench.KeyStrokes();
        bench.Search(TAG_ON_1000);
        bench.Search(TAG_ON_100000);
        client.TakeErrors();  // the library has no files, and so no thumbnails
    }
    test::StopToolkit();
}
