#include "client/gui/editors/parsers/EditContentParserPanel.h"

#include "client/gui/editors/parsers/EditFormulaPanel.h"
#include "client/gui/editors/parsers/EditorHelpers.h"
#include "client/gui/editors/parsers/TestPanels.h"
#include "client/gui/editors/strings/EditStringMatchPanel.h"
#include "client/gui/widgets/controls/Kit.h"

namespace tarvel::client {

namespace {

// Each of these fills a page with the controls of one content type, and returns the function that reads them.
using InfoReader = std::function<AdditionalInfo()>;

InfoReader FillPage(wxWindow* page, const URLContent& info) {
    auto* type = new BetterChoice<URLType>(page,
                                           {{"url to download/pursue (file/post url)", URL_TYPE_DESIRED},
                                            {"url to associate (source url)", URL_TYPE_SOURCE},
                                            {"next gallery page", URL_TYPE_NEXT}},
                                           info.url_type);
    auto* priority = NewSpinCtrlFor(page, 0, 100, info.priority);
    page->SetSizer(
        WrapInGrid(page, {{"url type: ", type}, {"file url quality precedence (higher is better): ", priority}}));
    return [=] { return URLContent{type->GetValue(), priority->GetValue()}; };
}

InfoReader FillPage(wxWindow* page, const TagContent& info) {
    auto* tag_namespace = new TextCtrl(page, info.tag_namespace);
    page->SetSizer(WrapInGrid(page, {{"namespace: ", tag_namespace}}));
    return [=] { return TagContent{tag_namespace->GetText()}; };
}

InfoReader FillPage(wxWindow* page, const HashContent& info) {
    auto* type = new BetterChoice<std::string>(page);
    for (const char* name : {"md5", "sha1", "sha256", "sha512"}) type->Append(name, name);
    type->SetValue(info.hash_type);
    page->SetSizer(Column({
        WrapInGrid(page, {{"hash type: ", type}}),
        new BetterStaticText(page, "The formula must decode the hash, usually from hex, in its string converter."),
    }));
    return [=] { return HashContent{type->GetValue()}; };
}

InfoReader FillPage(wxWindow* page, const TimestampContent&) {
    auto* type = new BetterChoice<int>(page);
    type->Append("source time", TIMESTAMP_TYPE_SOURCE);
    page->SetSizer(WrapInGrid(page, {{"timestamp type: ", type}}));
    return [=] { return TimestampContent{type->GetValue()}; };
}

InfoReader FillPage(wxWindow* page, const TitleContent& info) {
    auto* priority = NewSpinCtrlFor(page, 0, 100, info.priority);
    page->SetSizer(WrapInGrid(page, {{"title precedence (higher is better): ", priority}}));
    return [=] { return TitleContent{priority->GetValue()}; };
}

InfoReader FillPage(wxWindow* page, const VetoContent& info) {
    auto* if_found = new CheckBox(page, info.veto_if_matches_found);
    auto* match = new EditStringMatchPanel(page, info.string_match);
    page->SetSizer(
        Column({WrapInGrid(page, {{"veto if match found (OFF means 'veto if match not found'): ", if_found}}), match}));
    return [=] { return VetoContent{if_found->GetValue(), match->GetValue()}; };
}

InfoReader FillPage(wxWindow* page, const VariableContent& info) {
    auto* name = new TextCtrl(page, info.variable_name);
    page->SetSizer(WrapInGrid(page, {{"variable name: ", name}}));
    return [=] { return VariableContent{name->GetText()}; };
}

// The label of a content type, and what its controls begin with.
std::pair<const char*, AdditionalInfo> DescribeType(ContentType type) {
    switch (type) {
        case CONTENT_TYPE_URLS:
            return {"urls", URLContent{}};
        case CONTENT_TYPE_HASH:
            return {"file hash", HashContent{}};
        case CONTENT_TYPE_TIMESTAMP:
            return {"timestamp", TimestampContent{}};
        case CONTENT_TYPE_TITLE:
            return {"watcher title", TitleContent{}};
        case CONTENT_TYPE_VETO:
            return {"veto", VetoContent{}};
        case CONTENT_TYPE_VARIABLE:
            return {"temporary variable", VariableContent{}};
        default:
            return {"tags", TagContent{}};
    }
}

}  // namespace

EditContentParserPanel::EditContentParserPanel(wxWindow* parent, GUIContext& context, const ContentParser& parser,
                                               TestContext test_context,
                                               const std::vector<ContentType>& permitted_types)
    : EditPanel(parent) {
    auto* edit_box = new StaticBox(this, "edit");
    name_ = new TextCtrl(edit_box, parser.GetName());
    wxWindow* type_box = MakeTypeBox(edit_box, parser, permitted_types);
    formula_ =
        new EditFormulaPanel(edit_box, context, std::get<2>(parser.ToTuple()), [this] { return GetTestContext(); });
    edit_box->Add({WrapInGrid(edit_box, {{"name or description (optional): ", name_}}), type_box, Grow(formula_)});

    auto* test_box = new StaticBox(this, "test");
    test_panel_ = new TestPanel(
        test_box, context, [this] { return TestOf(std::make_shared<const ContentParser>(GetValue())); },
        std::move(test_context));
    test_box->Add(Grow(test_panel_));

    SetSizer(Column({
        HelpPageRow(this, "content parsers", "content parsers",
                    "downloader_parsers_content_parsers.html#content_parsers"),
        Grow(Row({Grow(edit_box), Grow(test_box)})),
    }));
    ShowChosenType();
    SetFocusLater(name_);
}

wxWindow* EditContentParserPanel::MakeTypeBox(wxWindow* parent, const ContentParser& parser,
                                              const std::vector<ContentType>& permitted_types) {
    auto* box = new StaticBox(parent, "content type");
    type_ = new BetterChoice<ContentType>(box);
    box->Add(WrapInGrid(box, {{"content type: ", type_}}));

    for (const ContentType type : permitted_types) {
        const auto [label, default_info] = DescribeType(type);
        const AdditionalInfo& info = type == parser.GetContentType() ? parser.GetAdditionalInfo() : default_info;
        auto* page = new wxPanel(box);
        type_pages_[type] = {page, std::visit([page](const auto& typed) { return FillPage(page, typed); }, info)};
        page->Fit();  // it can be drawn before the box is laid out again
        type_->Append(label, type);
        box->Add(page, FLAGS_EXPAND_SIZER_PERPENDICULAR);
    }
    type_->SetValue(parser.GetContentType());
    type_->OnChange([this] { ShowChosenType(); });

    const auto& [name, info, formula, sort_type, sort_ascending] = parser.ToTuple();
    sort_type_ = new BetterChoice<ContentParserSortType>(
        box,
        {{"do not sort formula text results", CONTENT_PARSER_SORT_TYPE_NONE},
         {"sort by human-friendly lexicographic", CONTENT_PARSER_SORT_TYPE_HUMAN_SORT},
         {"sort by strict lexicographic", CONTENT_PARSER_SORT_TYPE_LEXICOGRAPHIC}},
        sort_type);
    sort_ascending_ =
        new BetterChoice<bool>(box, {{"sort ascending", true}, {"sort descending", false}}, sort_ascending);
    const auto update = [this] { sort_ascending_->Enable(sort_type_->GetValue() != CONTENT_PARSER_SORT_TYPE_NONE); };
    sort_type_->OnChange(update);
    update();
    box->Add(EvenRow({sort_type_, sort_ascending_}));
    return box;
}

void EditContentParserPanel::ShowChosenType() {
    for (const auto& [type, page] : type_pages_) page.window->Show(type == type_->GetValue());
    PostSizeChangedEvent(type_->GetParent());
}

ContentParser EditContentParserPanel::GetValue() {
    return ContentParser(name_->GetText(), type_pages_.at(type_->GetValue()).get_value(), formula_->GetValue(),
                         sort_type_->GetValue(), sort_ascending_->GetValue());
}

TestContext EditContentParserPanel::GetTestContext() const {
    return test_panel_->GetTestContext();
}

}  // namespace tarvel::client
