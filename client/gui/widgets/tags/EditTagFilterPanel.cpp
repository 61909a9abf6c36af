#include "client/gui/widgets/tags/EditTagFilterPanel.h"

#include <fmt/format.h>
#include <wx/settings.h>

#include "client/gui/widgets/controls/Choices.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/inputs/HelpRow.h"
#include "client/gui/widgets/inputs/TextAndPasteCtrl.h"
#include "client/gui/widgets/questions/Questions.h"
#include "client/gui/widgets/tags/ListBoxTagsCensorship.h"
#include "foundation/base/text/Tags.h"

namespace tarvel::client {

namespace {

constexpr const char* HELP =
    "Here you can set rules to filter tags for one purpose or another. The default is typically to permit all tags. "
    "Check the current filter summary text at the bottom-left of the panel to ensure you have your logic correct.\n\n"
    "The different tabs are multiple ways of looking at the filter--sometimes it is more useful to think about a "
    "filter as a whitelist (where only the listed contents are kept) or a blacklist (where everything _except_ the "
    "listed contents are kept), and there is also an advanced tab that lets you do a more complicated combination of "
    "the two.\n\n"
    "As well as selecting broader categories of tags with the checkboxes, you can type or paste the individual tags "
    "directly--just hit enter to add each one--and double-click an existing entry in a list to remove it.\n\n"
    "If you wish to manually type a special tag, use these shorthands:\n\n"
    "\"namespace:\" - all instances of that namespace\n"
    "\":\" - all namespaced tags\n"
    "\"\" (i.e. an empty string) - all unnamespaced tags";

constexpr const char* TEST_PROMPT = "Enter a tag here to test if it passes the current filter:";
constexpr double REDUNDANCY_SECONDS = 2;

using SlicesCallback = std::function<void(const TagFilterRules::Slices&)>;

TextAndPasteCtrl* MakeSliceInput(wxWindow* parent, SlicesCallback on_entered) {
    const auto add = [on_entered = std::move(on_entered)](const std::vector<std::string>& texts) {
        TagFilterRules::Slices slices;
        for (const std::string& text : texts) {
            if (auto slice = CleanTagSlice(text)) slices.insert(std::move(*slice));
        }
        on_entered(slices);
    };
    return new TextAndPasteCtrl(parent, "tags", add, true);
}

// Equally wide, whatever their contents need.
wxSizer* MakeHalves(wxSizer* left, wxSizer* right) {
    auto* halves = new wxGridSizer(2);
    for (wxSizer* half : {left, right}) halves->Add(half, wxSizerFlags().Expand());
    return halves;
}

}  // namespace

// One list of slices, with tick boxes for the broad ones. It only reports which slices the user toggled.
class EditTagFilterPanel::SimplePage : public wxPanel {
public:
    SimplePage(wxWindow* parent, GUIContext& context, std::string_view kind, const std::vector<std::string>& namespaces,
               const SlicesCallback& toggle)
        : wxPanel(parent) {
        error_ = new BetterStaticText(
            this,
            fmt::format("The filter is currently more complicated than a simple {}, so cannot be shown here.", kind),
            wxST_ELLIPSIZE_END);
        unnamespaced_ = new CheckBox(this, "unnamespaced tags");
        unnamespaced_->OnChange([toggle] { toggle({""}); });
        namespaced_ = new CheckBox(this, "namespaced tags");
        namespaced_->OnChange([toggle] { toggle({":"}); });

        namespaces_ = new BetterCheckListBox<std::string>(this);
        for (const std::string& name : namespaces) {
            if (!name.empty()) namespaces_->Append(name, name + ':');
        }
        namespaces_->SetInitialSize(ConvertTextToPixels(this, {24, 8}));
        namespaces_->Bind(wxEVT_CHECKLISTBOX, [this, toggle](wxCommandEvent& event) {
            toggle({namespaces_->GetValues().at(event.GetInt())});
        });

        list_ = new ListBoxTagsCensorship(this, context, toggle);
        input_ = MakeSliceInput(this, toggle);

        SetSizerAndFit(Column({error_, Grow(MakeHalves(Column({unnamespaced_, namespaced_, Grow(namespaces_)}),
                                                       Column({Grow(list_), input_})))}));
    }

    wxWindow* GetInput() const { return input_; }

    // nullopt: the rules cannot be shown this way.
    void ShowSlices(const std::optional<Slices>& shown) {
        const Slices slices = shown.value_or(Slices());
        error_->Show(!shown);
        Layout();
        unnamespaced_->SetValue(slices.contains(""));
        namespaced_->SetValue(slices.contains(":"));
        namespaces_->SetCheckedData(slices);
        list_->SetTags(slices);

        for (wxWindow* control : std::initializer_list<wxWindow*>{unnamespaced_, namespaced_, list_, input_})
            control->Enable(shown.has_value());
        namespaces_->Enable(shown && !slices.contains(":"));
    }

private:
    BetterStaticText* error_;
    CheckBox* unnamespaced_;
    CheckBox* namespaced_;
    BetterCheckListBox<std::string>* namespaces_;
    ListBoxTagsCensorship* list_;
    TextAndPasteCtrl* input_;
};

EditTagFilterPanel::EditTagFilterPanel(wxWindow* parent, GUIContext& context, const TagFilter& filter,
                                       bool prefer_blacklist, const std::vector<std::string>& namespaces,
                                       std::string_view message)
    : EditPanel(parent), context_(context), rules_(filter) {
    const LayoutItem help = HelpRow(this, HELP);
    wxWindow* message_text = message.empty() ? nullptr : WrappedText(this, message, 640);

    auto* notebook = new BetterNotebook(this);
    whitelist_page_ = new SimplePage(notebook, context, "whitelist", namespaces, [this](const Slices& slices) {
        Apply(&TagFilterRules::ToggleInSimpleWhitelist, slices);
    });
    blacklist_page_ = new SimplePage(notebook, context, "blacklist", namespaces, [this](const Slices& slices) {
        Apply(&TagFilterRules::ToggleInBlacklist, slices);
    });
    struct Page {
        wxWindow* window;
        const char* name;
        bool is_possible;
        wxWindow* input;
    };
    wxWindow* advanced_page = MakeAdvancedPage(notebook);
    std::vector<Page> pages = {
        {whitelist_page_, "whitelist", rules_.IsSimpleWhitelist(), whitelist_page_->GetInput()},
        {blacklist_page_, "blacklist", rules_.IsSimpleBlacklist(), blacklist_page_->GetInput()},
        {advanced_page, "advanced", true, blacklist_box_.input},
    };
    if (prefer_blacklist) std::swap(pages[0], pages[1]);
    for (const Page& page : pages) notebook->AppendPage(page.window, page.name);
    const Page& first = *std::ranges::find_if(pages, &Page::is_possible);
    notebook->SelectPage(first.window);
    SetFocusLater(first.input);

    redundancy_ = new BetterStaticText(this, "", wxST_ELLIPSIZE_END);
    summary_ = new BetterStaticText(this, "", wxST_ELLIPSIZE_END);
    test_result_ = new BetterStaticText(this, TEST_PROMPT, wxALIGN_RIGHT | wxST_NO_AUTORESIZE);
    test_result_->SetMinSize(test_result_->GetBestSize());
    test_input_ = new TextCtrl(this);
    SetMinSizeInCharacters(test_input_, 30);
    test_input_->OnChange([this] { ShowTestResult(); });

    SetSizer(
        Column({help, message_text, Grow(notebook), redundancy_, summary_, Row({test_result_, Grow(test_input_)})}));
    ShowRules();
}

wxWindow* EditTagFilterPanel::MakeAdvancedPage(wxWindow* parent) {
    auto* page = new wxPanel(parent);
    wxWindow* blacklist = MakeAdvancedBox(page, "exclude these", &TagFilterRules::ToggleInBlacklist, blacklist_box_);
    wxWindow* whitelist = MakeAdvancedBox(page, "except for these", &TagFilterRules::ToggleInWhitelist, whitelist_box_);
    page->SetSizerAndFit(MakeHalves(Column({Grow(blacklist)}), Column({Grow(whitelist)})));
    return page;
}

// Toggling a slice that is listed removes it, so adding and deleting are the same operation.
wxWindow* EditTagFilterPanel::MakeAdvancedBox(wxWindow* parent, std::string_view title, Toggle toggle,
                                              AdvancedBox& controls) {
    const auto apply = [this, toggle](const Slices& slices) { Apply(toggle, slices); };
    auto* box = new StaticBox(parent, title);
    controls.list = new ListBoxTagsCensorship(box, context_, apply);
    controls.input = MakeSliceInput(box, apply);
    controls.add_button = new BetterButton(box, "add", [input = controls.input] { input->EnterText(); });

    LayoutItems buttons = {controls.add_button};
    buttons.emplace_back(new BetterButton(box, "delete", [this, apply, list = controls.list] {
        const Slices selected = list->GetSelectedTags();
        if (!selected.empty() && ConfirmRemoval(this, selected.size())) apply(selected);
    }));
    if (toggle == &TagFilterRules::ToggleInBlacklist) {
        buttons.emplace_back(new BetterButton(box, "block everything", [this] {
            rules_.BlockEverything();
            ShowRules();
        }));
    }
    box->Add({Grow(controls.list), controls.input, ButtonRow(buttons)});
    return box;
}

void EditTagFilterPanel::Apply(Toggle toggle, const Slices& slices) {
    for (const std::string& slice : slices) {
        if (const auto message = (rules_.*toggle)(slice)) ShowRedundancy(*message);
    }
    ShowRules();
}

void EditTagFilterPanel::ShowRedundancy(const std::string& message) {
    redundancy_->SetText(message);
    tasks_.CallLater(REDUNDANCY_SECONDS, "clear the redundancy message", [this, number = ++num_redundancy_messages_] {
        if (number == num_redundancy_messages_) redundancy_->SetText("");
    });
}

void EditTagFilterPanel::ShowRules() {
    whitelist_page_->ShowSlices(rules_.IsSimpleWhitelist() ? std::optional(rules_.GetSimpleWhitelist()) : std::nullopt);
    blacklist_page_->ShowSlices(rules_.IsSimpleBlacklist() ? std::optional(rules_.GetBlacklist()) : std::nullopt);

    blacklist_box_.list->SetTags(rules_.GetBlacklist());
    whitelist_box_.list->SetTags(rules_.GetWhitelist());
    whitelist_box_.input->Enable(!rules_.GetBlacklist().empty());
    whitelist_box_.add_button->Enable(!rules_.GetBlacklist().empty());

    summary_->SetText(fmt::format("currently keeping: {}", rules_.ToFilter().ToPermittedString()));
    ShowTestResult();
}

void EditTagFilterPanel::ShowTestResult() {
    if (test_input_->IsEmpty()) {
        test_result_->SetForegroundColour(wxSystemSettings::GetColour(wxSYS_COLOUR_WINDOWTEXT));
        test_result_->SetText(TEST_PROMPT);
        return;
    }
    const bool passes = rules_.ToFilter().TagOK(CleanTag(test_input_->GetText()));
    SetTextColour(test_result_, passes ? COLOUR_GREEN : COLOUR_RED);
    test_result_->SetText(passes ? "tag passes!" : "tag blocked!");
}

}  // namespace tarvel::client
