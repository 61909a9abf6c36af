#include "client/gui/manage/files/FilenameTaggingAdvancedPage.h"

#include <fmt/format.h>
#include <wx/listbox.h>

#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/dialogs/DialogInputNamespaceRegex.h"
#include "client/gui/widgets/inputs/RegexButton.h"
#include "client/gui/widgets/lists/BetterListCtrlPanel.h"
#include "client/gui/widgets/lists/ListLayouts.h"
#include "client/gui/widgets/toolkit/RowActivation.h"
#include "client/gui/widgets/windows/UnenteredText.h"
#include "foundation/base/text/Regex.h"

namespace tarvel::client {

FilenameTaggingAdvancedPage::FilenameTaggingAdvancedPage(wxWindow* parent, std::function<void()> on_change,
                                                         const FilenameTaggingOptions& options, bool with_file_list)
    : wxPanel(parent), on_change_(std::move(on_change)) {
    SetSizer(Row({Grow(MakeQuickNamespacesBox(options.quick_namespaces)),
                  Grow(MakeRegexesBox(options.regexes)),
                  {with_file_list ? MakeNumberingBox() : nullptr, FLAGS_EXPAND_PERPENDICULAR}}));
}

wxWindow* FilenameTaggingAdvancedPage::MakeQuickNamespacesBox(const std::vector<QuickNamespace>& quick_namespaces) {
    auto* box = new StaticBox(this, "quick namespaces");
    auto* panel = new BetterListCtrlPanel(box);
    quick_namespaces_ = panel->MakeList<QuickNamespace>(
        list_layout::quick_namespaces, [](const QuickNamespace& entry) { return ListRow{entry.first, entry.second}; });
    quick_namespaces_->UseSimpleDelete();
    quick_namespaces_->SetData(quick_namespaces);
    quick_namespaces_->Bind(EVT_LIST_CTRL, [this](wxCommandEvent& event) {
        event.Skip();
        on_change_();
    });
    panel->AddButton("add", [this] {
        if (auto added = EditQuickNamespace({})) quick_namespaces_->AddData(*added);
    });
    panel->AddEditButton([this] {
        quick_namespaces_->EditSelected([this](const QuickNamespace& entry) { return EditQuickNamespace(entry); });
    });
    panel->AddDeleteButton();
    box->Add(Grow(panel));
    return box;
}

wxWindow* FilenameTaggingAdvancedPage::MakeRegexesBox(const std::vector<std::string>& regexes) {
    auto* box = new StaticBox(this, "regexes");
    regexes_ = new wxListBox(box, wxID_ANY);
    SetMinSizeInCharacters(regexes_, 30, 4);
    for (const std::string& regex : regexes) regexes_->Append(ToWx(regex));
    RemoveRowOnActivation(regexes_, [this] { RemoveSelectedRegex(); });
    regex_input_ = new TextCtrl(box);
    regex_input_->OnEnter([this] { AddRegex(); });
    MarkAsEntryBox(regex_input_);
    box->Add({Grow(regexes_), regex_input_, new RegexButton(box),
              ButtonRow({new BetterHyperLink(box, "a good regex introduction", "https://www.regular-expressions.info/"),
                         Gap(), new BetterHyperLink(box, "regex practise", "https://regex101.com/")})});
    return box;
}

wxWindow* FilenameTaggingAdvancedPage::MakeNumberingBox() {
    auto* box = new StaticBox(this, "#");
    number_base_ = new SpinCtrl(box, -10000000, 10000000, 1);
    number_step_ = new SpinCtrl(box, -1000000, 1000000, 1);
    number_namespace_ = new TextCtrl(box);
    number_base_->OnChange(on_change_);
    number_step_->OnChange(on_change_);
    number_namespace_->OnChange(on_change_);
    box->Add(
        WrapInGrid(box, {{"# base/step: ", Row({number_base_, number_step_})}, {"# namespace: ", number_namespace_}}));
    return box;
}

void FilenameTaggingAdvancedPage::FillOptions(FilenameTaggingOptions& options) const {
    options.quick_namespaces = quick_namespaces_->GetData();
    options.regexes.clear();
    for (const wxString& regex : regexes_->GetStrings()) options.regexes.push_back(FromWx(regex));
}

FileNumbering FilenameTaggingAdvancedPage::GetNumbering() const {
    if (!number_namespace_) return {};
    return {number_namespace_->GetText(), number_base_->GetValue(), number_step_->GetValue()};
}

std::optional<FilenameTaggingAdvancedPage::QuickNamespace> FilenameTaggingAdvancedPage::EditQuickNamespace(
    const QuickNamespace& quick_namespace) {
    DialogInputNamespaceRegex dialog(this, quick_namespace.first, quick_namespace.second);
    if (dialog.ShowModal() != wxID_OK) return std::nullopt;
    return dialog.GetInfo();
}

void FilenameTaggingAdvancedPage::AddRegex() {
    const std::string pattern = regex_input_->GetText();
    if (pattern.empty()) return;
    try {
        const Regex compiled(pattern);
    } catch (const RegexException& error) {
        return ShowMessageBox(this, fmt::format("That regex would not compile!\n\n{}", error.what()));
    }
    regexes_->Append(ToWx(pattern));
    regex_input_->SetText("");
    on_change_();
}

void FilenameTaggingAdvancedPage::RemoveSelectedRegex() {
    const int selection = regexes_->GetSelection();
    if (selection == wxNOT_FOUND) return;
    if (regex_input_->GetText().empty()) regex_input_->SetText(FromWx(regexes_->GetString(selection)));
    regexes_->Delete(selection);
    on_change_();
}

}  // namespace tarvel::client
