#include <fmt/format.h>
#include <wx/frame.h>

#include "bench/Stopwatch.h"
#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/downloader/parsing/ParseFormulaHTML.h"
#include "client/downloader/parsing/ParsingCache.h"
#include "client/gui/editors/parsers/EditPageParserPanel.h"
#include "client/gui/editors/parsers/TestPanels.h"
#include "client/gui/editors/sites/EditURLClassesPanel.h"
#include "client/gui/widgets/controls/Kit.h"
#include "tests/support/TemporaryFolder.h"
#include "tests/support/gui/Controls.h"
#include "tests/support/gui/TestClient.h"
#include "tests/support/gui/Toolkit.h"

// The downloader editors: a test parse of a 1 MB page with 20 content parsers (aim: 0.3 s), and a key stroke in the URL
// checker with 1,000 classes (aim: 20 ms).

using namespace tarvel;
using namespace tarvel::client;

namespace {

void Report(std::string_view what, double milliseconds) {
    fmt::print("{:<60}{:8.1f} ms\n", what, milliseconds);
}

// Each title gives another page, which the parsing cache does not hold yet.
std::string MakePage(std::string_view title) {
    std::string page = fmt::format("<html><title>{}</title><body>", title);
    for (int i = 0; page.size() < 1'000'000; ++i) {
        page += fmt::format("<div class=\"post\"><a class=\"kind{}\" href=\"/post/{}\">tag {}</a><p>{}</p></div>\n",
                            i % 20, i, i, std::string(80, 'x'));
    }
    return page;
}

void MeasureTestParse(GUIContext& context, wxFrame* frame) {
    PageParser::Fields fields;
    for (int i = 0; i < 20; ++i) {
        const std::vector rules{ParseRuleHTML({.tag_attributes = {{"class", fmt::format("kind{}", i)}}})};
        fields.content_parsers.emplace_back("tags", TagContent{},
                                            std::make_shared<ParseFormulaHTML>(rules, HTML_CONTENT_STRING));
    }
    const std::string floor_page = MakePage("floor");
    Report("floor: building the tag tree of 1 MB",
           MeasureMilliseconds([&] { ParsingCache::Shared().GetSoup(floor_page); }));

    auto* panel = new EditPageParserPanel(frame, context, PageParser("bench", fields), nullptr,
                                          TestContext{{}, MakePage("test")});
    frame->Show();
    test::WaitUntilPainted(*frame);
    wxControl& button = test::FindControl(*panel, "test parse");
    Report("test parse of 1 MB with 20 content parsers", MeasureMilliseconds([&] {
               test::Click(button);
               if (!test::WaitFor([&] { return button.IsEnabled(); }))
                   throw std::runtime_error("The test did not end.");
           }));
    panel->Destroy();
}

void MeasureURLChecker(wxFrame* frame) {
    std::vector<URLClassPtr> url_classes;
    for (int i = 0; i < 1000; ++i) {
        auto url_class = std::make_shared<URLClass>(fmt::format("class {}", i));
        url_class->netloc = fmt::format("site{}.com", i / 5);
        url_class->example_url = fmt::format("https://{}/post/page.php?id=1&s=view", url_class->netloc);
        url_classes.push_back(url_class);
    }
    const std::string url = url_classes.back()->example_url;
    Report("floor: trying a URL on each of 1,000 classes", MeasureMilliseconds([&] {
               for (const URLClassPtr& url_class : url_classes) url_class->Matches(url);
           }));

    auto& box = test::Find<wxTextCtrl>(*new EditURLClassesPanel(frame, url_classes));
    Report("URL checker, first key stroke", MeasureMilliseconds([&] { box.SetValue("h"); }));
    double slowest = 0;
    for (size_t length = 2; length <= url.size(); ++length)
        slowest = std::max(slowest, MeasureMilliseconds([&] { box.SetValue(url.substr(0, length)); }));
    Report("URL checker, slowest later key stroke", slowest);
}

}  // namespace

int main() {
    test::StartToolkit(1920, 1080);
    {
        const test::TemporaryFolder folder;
        test::TestClient client(folder.path());
        auto* frame = new wxFrame(nullptr, wxID_ANY, "editors");
        frame->SetClientSize(1700, 950);
        MeasureTestParse(client.context(), frame);
        MeasureURLChecker(frame);
        frame->Destroy();
    }
    test::StopToolkit();
}
