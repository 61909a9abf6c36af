#include <wx/uiaction.h>

#include "client/downloader/parsing/PageParser.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/lists/EditableListBoxes.h"
#include "client/gui/widgets/toolkit/RowActivation.h"
#include "tests/support/gui/WindowTest.h"

namespace tarvel::client {
namespace {

using namespace test;
using testing::ElementsAre;

using EditableListBoxesTest = WindowTest;

void Select(EditableListBoxBase& list, std::vector<int> rows) {
    list.GetListBox()->DeselectAll();
    for (int row : rows) list.GetListBox()->SetSelection(row);
    wxCommandEvent event(wxEVT_LISTBOX, list.GetListBox()->GetId());
    list.GetListBox()->HandleWindowEvent(event);
}

TEST_F(EditableListBoxesTest, AQueueMovesBlocksAndStopsEditingAtAVeto) {
    auto* queue = new QueueListBox<std::string>(
        NewFrame(), 6, std::identity{}, [] { return "new"; },
        [](const std::string& text) {
            if (text == "d") throw VetoException();
            return text + "!";
        });
    EXPECT_EQ(queue->Pop(), std::nullopt);
    queue->AddDatas({"a", "b", "c", "d"});
    Show(queue);
    EXPECT_FALSE(FindControl(*queue, "↑").IsEnabled());

    Select(*queue, {0, 2, 3});
    Click(*queue, "↑");
    Click(*queue, "↑");
    EXPECT_THAT(queue->GetData(), ElementsAre("a", "c", "d", "b"));
    Click(*queue, "↓");
    EXPECT_THAT(queue->GetSelected(), ElementsAre("a", "c", "d"));
    EXPECT_EQ(queue->GetListBox()->GetString(0), "b");
    Screenshot(*queue, "queue list box");

    Click(*queue, "add");
    Select(*queue, {1, 3, 4});
    Click(*queue, "edit");
    EXPECT_THAT(queue->GetData(), ElementsAre("b", "a!", "c", "d", "new"));

    AnswerNextDialog("yes", "Remove ");
    Click(*queue, "X");
    EXPECT_EQ(queue->Pop(), "b");
    EXPECT_THAT(queue->GetData(), ElementsAre("c"));
}

class EditQueuePanel : public EditPanel<std::vector<std::string>> {
public:
    explicit EditQueuePanel(wxWindow* parent) : EditPanel(parent) {
        queue_ = new QueueListBox<std::string>(
            this, 6, std::identity{}, [] { return "new"; }, [](const std::string& text) { return text + "!"; });
        queue_->AddDatas({"a", "b"});
        SetSizer(Column({Grow(queue_)}));
        SetFocusLater(queue_->GetListBox());
    }
    std::vector<std::string> GetValue() override { return queue_->GetData(); }

private:
    QueueListBox<std::string>* queue_;
};

TEST_F(EditableListBoxesTest, EnterEditsTheRowOnceAndDoesNotApplyTheDialog) {
    OnNextDialog([](wxDialog& dialog) {
        Activate(dialog);
        auto& rows = Find<wxListBox>(dialog);
        ASSERT_TRUE(WaitFor([&] { return rows.HasFocus(); }));
        wxUIActionSimulator input;
        input.Char(WXK_DOWN);
        input.Char(WXK_RETURN);
        ASSERT_TRUE(WaitFor([&] { return rows.GetString(0) == "a!"; }));
        input.Char(WXK_RETURN);
        ASSERT_TRUE(WaitFor([&] { return rows.GetString(0) == "a!!"; }));
        EXPECT_TRUE(dialog.IsModal());
        Click(dialog, "apply");
    });
    EXPECT_TRUE(EditInDialog<EditQueuePanel>(main_frame(), "edit"));
}

class RemoveRowsPanel : public ReviewPanel {
public:
    explicit RemoveRowsPanel(wxWindow* parent) : ReviewPanel(parent) {
        auto* rows = new wxListBox(this, wxID_ANY);
        for (const char* row : {"a", "b", "c"}) rows->Append(row);
        RemoveRowOnActivation(rows, [rows] {
            const int row = rows->GetSelection();
            if (row != wxNOT_FOUND) rows->Delete(static_cast<unsigned>(row));
        });
        rows->SetSelection(0);
        SetSizer(Column({Grow(rows)}));
        SetFocusLater(rows);
    }
};

TEST_F(EditableListBoxesTest, EnterRemovesOnlyARowThatTheUserHasSelected) {
    auto* panel = ShowInFrame<RemoveRowsPanel>(main_frame(), "rows");
    Activate(*panel);
    auto& rows = Find<wxListBox>(*panel);
    ASSERT_TRUE(WaitFor([&] { return rows.HasFocus(); }));
    wxUIActionSimulator input;
    for (size_t left : {2, 1}) {
        for (int i = 0; i < 3; ++i) input.Char(WXK_RETURN);  // as if held down
        input.Char(WXK_DOWN);
        EXPECT_TRUE(WaitFor([&] { return rows.GetCount() == left && rows.GetSelection() == 0; }, 5));
    }
    EXPECT_EQ(rows.GetString(0), "c");
}

TEST_F(EditableListBoxesTest, NamesStayUniqueButAnEditKeepsItsOwn) {
    using ParserPtr = std::shared_ptr<const PageParser>;
    const ParserPtr parser = std::make_shared<PageParser>("name");
    auto* list = new AddEditDeleteListBoxUniqueNamedObjects<ParserPtr>(
        NewFrame(), 4, &PageParser::GetName, [&] { return parser; }, std::identity{});
    list->AddImportExportButtons<PageParser>();
    list->AddDefaultsButton([&] { return std::vector{parser}; });
    Show(list);

    Click(*list, "add");
    Click(*list, "add");
    Select(*list, {0});
    Click(*list, "edit");
    Click(*list, "duplicate");
    EXPECT_THAT(list->GetListBox()->GetStrings(), ElementsAre("name", "name (1)", "name (2)"));
    EXPECT_EQ(parser->GetName(), "name");
}

}  // namespace
}  // namespace tarvel::client
