#include <gtk/gtk.h>

#include "client/controller/Controller.h"
#include "client/core/options/ClientOptions.h"
#include "client/core/services/ServicesManager.h"
#include "client/core/tag_rules/TagSiblingsManager.h"
#include "client/gui/widgets/tags/AutoCompleteDropdownTagsRead.h"
#include "client/gui/widgets/tags/AutoCompleteDropdownTagsWrite.h"
#include "client/gui/widgets/tags/ListBoxTagsAC.h"
#include "client/gui/widgets/tags/ListBoxTagsActiveSearchPredicates.h"
#include "client/gui/widgets/toolkit/Layout.h"
#include "client/gui/widgets/windows/Clipboard.h"
#include "client/media/db_actions/FileActions.h"
#include "foundation/base/text/Tags.h"
#include "foundation/runtime/database/TarvelDB.h"
#include "tests/support/gui/Tagging.h"
#include "tests/support/gui/WindowTest.h"

namespace tarvel::client {
namespace {

using namespace test;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using Texts = std::vector<std::string>;

class AutoCompleteDropdownTest : public WindowTest {
protected:
    AutoCompleteDropdownTest() {
        for (int seed = 0; seed < 3; ++seed) hashes_.push_back(client().ImportPicture(seed, 16, 16));
        AddTag(client(), "blue sky", {hashes_[0], hashes_[1]});
        AddTag(client(), "blue eyes", {hashes_[2]});
        AddTag(client(), "series:blue moon", {hashes_[0], hashes_[1], hashes_[2]});
        AddTag(client(), "éé", {hashes_[0]});
        AddTag(client(), "ééé", {hashes_[0]});
        AddTag(client(), "東京タワー", {hashes_[0]});
    }

    AutoCompleteDropdownTagsRead& ShowSearchBox(AutoCompleteReadOptions options = {}) {
        auto* panel = new wxPanel(NewFrame());
        search_ = new ListBoxTagsActiveSearchPredicates(panel, context(), Bytes("page"));
        auto* box = new AutoCompleteDropdownTagsRead(panel, context(), Bytes("page"),
                                                     FileSearchContext(LOCAL_FILE_SERVICE_KEY), std::move(options));
        box_ = box;
        panel->SetSizer(Column({search_, Grow(box)}));
        Show(panel, {400, -1});
        return *box;
    }

    Texts GetResults() {
        EXPECT_TRUE(WaitFor([&] { return !box_->IsFetching(); }));
        return box_->GetSearchResultsList()->GetRowTexts();
    }
    Texts Type(const std::string& text) {
        box_->GetTextCtrl()->SetValue(wxString::FromUTF8(text));
        return GetResults();
    }
    void Press(int key, int modifiers = wxMOD_NONE) { PressKey(*box_->GetTextCtrl(), key, modifiers); }
    Texts GetSearch() {
        Settle();
        return search_->GetRowTexts();
    }

    std::vector<Hash> hashes_;
    AutoCompleteDropdown* box_ = nullptr;
    ListBoxTagsActiveSearchPredicates* search_ = nullptr;
};

TEST_F(AutoCompleteDropdownTest, OffersWhatTheTextFinds) {
    ShowSearchBox();
    EXPECT_THAT(GetResults(), Contains("system:inbox (3)"));
    const std::pair<std::string, Texts> cases[] = {
        {"-", {}},
        {"bl", {}},
        {"éé", {"éé (1)"}},  // two code points: an exact search
        {"東京", {"東京タワー (1)"}},
        {"東", {}},
        {"blu", {"series:blue moon (3)", "blue sky (2)", "blue eyes (1)"}},
        {"-blue s", {"-blue sky (2)"}},
        {"blue s", {"blue sky (2)"}},
        {"Blue Eyes", {"blue eyes (1)"}},
        {"series:", {"series:*anything*"}},
        {"series:blu", {"series:blue moon (3)"}},
        {"system:in", {"system:inbox (3)"}},
        {"System:everything", {"system:everything (3)"}},
        {"system:none", {}},
        {"b*y", {"b*y* (wildcard search)", "b*y (wildcard search)", "blue sky (2)", "blue eyes (1)"}},
        {"blue 's*", {"blue 's* (wildcard search)", "blue sky (2)"}},  // the tags' words match without the quote
    };
    for (const auto& [text, expected] : cases) EXPECT_EQ(Type(text), expected) << text;

    // A new tag comes up by itself, and so does a new name.
    EXPECT_THAT(Type("blues"), IsEmpty());
    AddTag(client(), "blues", {hashes_[0]});
    EXPECT_TRUE(WaitFor([&] { return GetResults() == Texts{"blues (1)"}; }));
    EXPECT_THAT(Type("jazz"), IsEmpty());
    AddSibling(client(), "blues", "jazz");
    EXPECT_TRUE(WaitFor([&] { return GetResults() == Texts{"jazz (1)"}; }));
}

TEST_F(AutoCompleteDropdownTest, CountsGoAlongWhileTheInboxIsWorkedOff) {
    ShowSearchBox();
    EXPECT_THAT(GetResults(), Contains("system:inbox (3)"));
    for (int i = 0; i < 3; ++i) {
        const Terms chosen = box_->GetSearchResultsList()->GetTermList().GetSelectedTerms();
        context().WriteContentUpdates(
            {{COMBINED_LOCAL_FILE_SERVICE_KEY, {{CONTENT_TYPE_FILES, CONTENT_UPDATE_ARCHIVE, Hashes{hashes_.at(i)}}}}});
        const auto row = fmt::format("system:archive ({})", i + 1);
        EXPECT_TRUE(WaitFor([&] { return std::ranges::count(GetResults(), row) == 1; })) << row;
        if (i == 1) EXPECT_EQ(box_->GetSearchResultsList()->GetTermList().GetSelectedTerms(), chosen);
        Press(WXK_DOWN);
    }
}

TEST_F(AutoCompleteDropdownTest, FindsEveryTagByTypingIt) {
    const char* tags[] = {"???",        "^_^",       ":)",  "[x]",     "(!)",   "()",          "\"",   "don't",
                          "series:[y]", "o'hara:[]", "c++", "a:b's:c", "100 %", "(really?) !", "日本", "…"};
    for (const char* tag : tags) AddTag(client(), CleanTag(tag), {hashes_[0]});
    for (const char* tag : {"x", "!", "y"}) AddTag(client(), tag, {hashes_.begin(), hashes_.end()});
    const std::vector<MediaPtr> media{
        std::make_shared<MediaSingleton>(context().db().Read(action::media_results, {hashes_[0]}, true).at(0))};

    for (const bool counts_page : {false, true}) {
        AutoCompleteReadOptions options;
        if (counts_page) options.get_media = [&] { return media; };
        ShowSearchBox(std::move(options));
        for (const std::string tag : tags) {
            Texts results;
            for (size_t length = 1; length <= CountCodePoints(tag); ++length) {
                results = Type(std::string(CutToCodePoints(tag, length)));
            }
            ASSERT_THAT(results, testing::Not(IsEmpty())) << tag;
            EXPECT_EQ(results.front(), tag + " (1)");
            Press(WXK_RETURN);
            EXPECT_THAT(GetSearch(), ElementsAre(tag));
            Type(tag);
            Press(WXK_RETURN);
            EXPECT_THAT(GetSearch(), IsEmpty()) << "entered again, it is taken out";
        }
    }
}

TEST_F(AutoCompleteDropdownTest, CountsTheFilesOfThePageWhileSynchronised) {
    const std::vector<MediaPtr> media{
        std::make_shared<MediaSingleton>(context().db().Read(action::media_results, {hashes_[2]}, true).at(0))};
    auto& box = ShowSearchBox({.get_media = [&] { return media; }});
    EXPECT_THAT(Type("b"), ElementsAre("blue eyes (1)", "series:blue moon (1)"));
    EXPECT_THAT(Type("blue e"), ElementsAre("blue eyes (1)"));
    Click(box, "searching immediately");
    EXPECT_THAT(Type("blue s"), ElementsAre("blue sky (2)"));

    Click(box, "include current tags");
    Settle();
    EXPECT_THAT(GetResults(), testing::Not(Contains("blue sky (2)")));
    EXPECT_FALSE(box.GetFileSearchContext({})->IncludeCurrentTags());

    context().options().SetBoolean("advanced_mode", true);
    ChooseFromNextMenu({"all known files"});
    Click(box, "my files");
    EXPECT_EQ(box.GetTagServiceKey(), DEFAULT_LOCAL_TAG_SERVICE_KEY);
    ChooseFromNextMenu({"all known tags"});
    Click(box, "my tags");
    EXPECT_EQ(box.GetFileServiceKey(), LOCAL_FILE_SERVICE_KEY);
}

TEST_F(AutoCompleteDropdownTest, EverythingCanBeTypedInALibraryThatIsTooLargeToOfferIt) {
    AutocompleteCache cache;
    cache.system_predicates = std::make_shared<const Predicates>(Predicates{Predicate(PREDICATE_TYPE_SYSTEM_INBOX)});
    const std::pair<std::string, Texts> cases[] = {
        {"", {"system:inbox"}},
        {"system:", {"system:inbox"}},
        {"System:every", {"system:everything"}},
        {"system:everything else", {}},
    };
    for (const auto& [text, expected] : cases) {
        const AutocompleteEntry entry = ParseReadEntry(text, COMBINED_TAG_SERVICE_KEY, context().tag_siblings());
        Texts found;
        for (const Term& term : FindSystemPredicates(cache, entry)) {
            found.push_back(term.GetPredicate()->ToString());
        }
        EXPECT_EQ(found, expected) << text;
    }
}

TEST_F(AutoCompleteDropdownTest, EnterTakesTheSelectionOrElseTheTypedText) {
    AddSibling(client(), "azure", "blue sky");
    ShowSearchBox();
    Type("blu");
    Press(WXK_DOWN);
    Press(WXK_DOWN);
    Press(WXK_RETURN);
    EXPECT_THAT(GetSearch(), ElementsAre("blue eyes"));
    EXPECT_TRUE(box_->GetTextCtrl()->IsEmpty());

    for (const char* text : {"-azure", "series:*", "-creator:*"}) {
        Type("blu");
        box_->GetTextCtrl()->SetValue(text);
        Press(WXK_RETURN);  // before the results come
    }
    EXPECT_THAT(GetSearch(), ElementsAre("-blue sky", "-creator:*anything*", "blue eyes", "series:*anything*"));

    for (const char* text : {"system:none", "system:in"}) {
        Type("blu");
        box_->GetTextCtrl()->SetValue(text);
        Press(WXK_RETURN);
    }
    EXPECT_THAT(GetSearch(), Contains("system:inbox"));
    EXPECT_THAT(GetSearch(), testing::SizeIs(5));
}

TEST_F(AutoCompleteDropdownTest, EnterEndsACompositionFirst) {
    ShowSearchBox();
    const auto compose = [this](const char* letters) {
        g_signal_emit_by_name(box_->GetTextCtrl()->GetHandle(), "preedit-changed", letters);
    };
    box_->GetTextCtrl()->SetValue("blue sk");
    compose("y");
    Press(WXK_RETURN);
    EXPECT_THAT(GetSearch(), testing::IsEmpty());
    compose("");
    box_->GetTextCtrl()->SetValue("blue sky");
    Press(WXK_RETURN);
    EXPECT_THAT(GetSearch(), ElementsAre("blue sky"));
}

TEST_F(AutoCompleteDropdownTest, PastedLinesAreTermsOfTheirOwn) {
    ShowSearchBox();
    ToClipboard(std::string("Blue Sky\n\n-blue eyes\r\nseries:*\n"));
    box_->GetTextCtrl()->Paste();
    Settle();
    EXPECT_THAT(GetSearch(), testing::UnorderedElementsAre("blue sky", "-blue eyes", "series:*anything*"));
}

TEST_F(AutoCompleteDropdownTest, ShiftEnterBuildsAnOR) {
    auto& box = ShowSearchBox();
    auto enter = [&](const std::string& text, int modifiers) {
        Type(text);
        Press(WXK_RETURN, modifiers);
    };
    enter("blue sky", wxMOD_SHIFT);
    enter("éé", wxMOD_SHIFT);
    Click(box, "Rewind OR Predicate construction.");
    enter("series:blue", wxMOD_SHIFT);
    EXPECT_THAT(Type("blue e"), ElementsAre("OR: blue sky OR series:blue moon", "blue eyes (1)"));
    EXPECT_THAT(GetSearch(), IsEmpty());
    Screenshot(*box.GetParent(), "autocomplete or");
    Press(WXK_RETURN);
    EXPECT_THAT(GetSearch(), ElementsAre("blue sky OR series:blue moon OR blue eyes"));

    enter("éé", wxMOD_SHIFT);
    Press(WXK_ESCAPE);
    enter("ééé", wxMOD_SHIFT);
    GetResults();
    Press(WXK_HOME);
    Press(WXK_RETURN);  // an OR of one is that one
    Settle();
    EXPECT_THAT(search_->GetPredicates(), Contains(Predicate(PREDICATE_TYPE_TAG, std::string("ééé"))));
}

TEST_F(AutoCompleteDropdownTest, ALongServiceNameDoesNotWidenTheBox) {
    const ServiceKey key("long");
    auto services = context().services().GetServices();
    services.push_back(GenerateService(key, LOCAL_TAG, "tags of the photographic society of the upper valley"));
    client().controller().SetServices(services);
    auto& box = ShowSearchBox();
    const int width = box.GetBestSize().x;
    box.SetTagService(key);
    Settle();
    EXPECT_LE(box.GetBestSize().x, width + 10 * box.GetCharWidth());
    Screenshot(box, "autocomplete long service name");
}

TEST_F(AutoCompleteDropdownTest, TheWriteBoxHandsOverTags) {
    AddSibling(client(), "azure", "blue sky");
    AddParent(client(), "blue sky", "outdoors");
    context().options().SetStringList("favourite_tags", {"zebra", "blue sky"});
    std::vector<std::set<std::string>> chosen;
    int null_entries = 0, next_events = 0;
    box_ = new AutoCompleteDropdownTagsWrite(
        NewFrame(), context(), [&](const auto& tags) { chosen.push_back(tags); }, LOCAL_FILE_SERVICE_KEY,
        DEFAULT_LOCAL_TAG_SERVICE_KEY,
        {.expand_parents = true, .show_paste_button = true, .on_null_entry = [&] { ++null_entries; }});
    box_->Bind(EVT_SHOW_NEXT, [&](wxCommandEvent&) { ++next_events; });
    Show(box_, {400, -1});

    EXPECT_THAT(Type("Azure"), ElementsAre("blue sky (2)", "    outdoors", "azure (will display as blue sky)"));
    Screenshot(*box_, "autocomplete write");
    Press(WXK_RETURN);
    box_->GetTextCtrl()->SetValue(" New  Tag");
    Press(WXK_RETURN);
    Press(WXK_RETURN);
    Press(WXK_PAGEDOWN);
    Press(WXK_RIGHT);
    Press(WXK_DOWN);
    Press(WXK_RETURN);
    ToClipboard(std::string("One\n\nseries:\ntwo\n"));
    Click(Find<wxBitmapButton>(*box_));
    box_->GetTextCtrl()->Paste();
    Settle();
    ToClipboard(std::string("cafe\u0301\n"));  // the accent is a character of its own
    box_->GetTextCtrl()->Paste();
    Settle();
    EXPECT_THAT(chosen, ElementsAre(ElementsAre("blue sky"), ElementsAre("new tag"), ElementsAre("zebra"),
                                    ElementsAre("one", "two"), ElementsAre("one", "two")));
    Press(WXK_RETURN);
    EXPECT_THAT(chosen.back(), ElementsAre("caf\u00e9"));
    EXPECT_EQ(null_entries, 1);
    EXPECT_EQ(next_events, 1);
}

}  // namespace
}  // namespace tarvel::client
