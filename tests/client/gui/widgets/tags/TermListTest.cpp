#include <gmock/gmock.h>

#include "client/gui/widgets/tags/TagListMenu.h"
#include "client/gui/widgets/tags/TermList.h"

namespace tarvel::client {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using enum TermList::Direction;

Term MakeTerm(PredicateType type, std::string text) {
    return Term(Predicate(type, std::move(text)));
}

Terms Texts(std::vector<std::string> texts) {
    return ToTerms(texts);
}

std::vector<size_t> GetSelectedRows(const TermList& list) {
    std::vector<size_t> rows;
    for (size_t row = 0; row < list.size(); ++row) {
        if (list.IsSelected(row)) rows.push_back(row);
    }
    return rows;
}

std::vector<std::string> GetLabels(const TagListMenuState& state) {
    std::vector<std::string> labels;
    for (const TagListMenuItem& item : GetTagListMenuItems(state)) labels.push_back(item.label);
    return labels;
}

TEST(TermList, SelectsAsClicksDo) {
    TermList list;
    list.AppendTerms(Texts({"a", "b", "c", "d", "e"}));
    list.Hit(false, false, 3);
    list.Hit(true, false, 1);
    EXPECT_THAT(GetSelectedRows(list), ElementsAre(1, 2, 3));
    list.Hit(false, false, 2);  // keeps the selection for a menu
    list.Hit(false, true, 3);
    EXPECT_THAT(GetSelectedRows(list), ElementsAre(1, 2));

    list.AppendTerms(Texts({"b", "f"}));
    EXPECT_EQ(list.GetTerms(), Texts({"a", "c", "d", "e", "b", "f"}));
    EXPECT_THAT(GetSelectedRows(list), ElementsAre(1, 4));
    EXPECT_EQ(list.GetLastHitIndex(), 2);

    list.Hit(false, false, std::nullopt);
    EXPECT_THAT(GetSelectedRows(list), IsEmpty());
    EXPECT_THROW(list.GetTerm(6), DataMissing);
}

TEST(TermList, ParentsRideWithTheirTagAndLabelsAreSkipped) {
    TermList list;
    list.AppendTerms({MakeTerm(PREDICATE_TYPE_LABEL, "loading")});
    list.Hit(false, false, 0);
    EXPECT_THAT(GetSelectedRows(list), IsEmpty());

    // The shared parent stays under the last tag only.
    list.AppendTerms({MakeTerm(PREDICATE_TYPE_TAG, "cat"), MakeTerm(PREDICATE_TYPE_PARENT, "feline"),
                      MakeTerm(PREDICATE_TYPE_PARENT, "animal"), MakeTerm(PREDICATE_TYPE_TAG, "dog"),
                      MakeTerm(PREDICATE_TYPE_PARENT, "animal")});
    ASSERT_EQ(list.size(), 5);
    list.Hit(false, false, 2);
    EXPECT_THAT(GetSelectedRows(list), ElementsAre(1, 2));
    EXPECT_EQ(list.GetSafeHitIndex(2, DOWN), 3);
    EXPECT_EQ(list.GetSafeHitIndex(4, DOWN), 1);
    EXPECT_EQ(list.GetSafeHitIndex(0, UP), 3);
    list.SelectAll();
    EXPECT_THAT(GetSelectedRows(list), ElementsAre(1, 2, 3, 4));
}

TEST(TagListMenu, OffersWhatFitsTheSelection) {
    EXPECT_THAT(GetLabels({.selected = Texts({"series:x"}),
                           .selected_text = "series:x",
                           .num_terms = 2,
                           .current_search = Predicates{Predicate(PREDICATE_TYPE_TAG, std::string("series:x"), false)},
                           .has_page = true,
                           .has_counts = true}),
                ElementsAre("require \"series:x\" for current search", "permit \"series:x\" for current search", "",
                            "open a new search page for \"series:x\"", "", "select files with \"series:x\"", "",
                            "copy \"series:x\"", "copy \"x\"", "", "copy all tags", "copy all tags with counts", "",
                            "censor series:x", "add parents to series:x", "add siblings to series:x"));
    EXPECT_THAT(GetLabels({.selected = Texts({"a", "b"}), .num_terms = 2, .can_spawn_new_windows = false}),
                ElementsAre("copy selected", "copy selected subtags"));
}

TEST(TagListMenu, CutsLongLabelsByCodePoints) {
    std::string accents;
    for (int i = 0; i < 55; ++i) accents += "é";
    auto labels = [](std::vector<std::string> tags) { return GetLabels({.selected = Texts(tags), .has_page = true}); };
    EXPECT_THAT(labels({accents, "10", "9"}), Contains("select files with any of \"9, 10, " + accents + "\""));
    EXPECT_THAT(labels({accents, "10", "9", "more"}), Contains("select files with \"9, 10, more, …\""));
    EXPECT_THAT(labels({accents + accents}), Contains("select files with \"(many/long tags)\""));
}

}  // namespace
}  // namespace tarvel::client
