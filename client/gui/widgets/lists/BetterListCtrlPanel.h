#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <string_view>
#include <utility>
#include <vector>

#include <wx/panel.h>

#include "client/gui/widgets/lists/BetterListCtrl.h"
#include "client/gui/widgets/lists/ListLayouts.h"
#include "client/gui/widgets/lists/ObjectExchange.h"

class wxBoxSizer;

namespace tarvel::client {

enum class Enabled { ALWAYS, ON_SELECTION, ON_SINGLE_SELECTION };

// A report list with rows of buttons below it:
//
//     auto* panel = new BetterListCtrlPanel(this);
//     list_ = panel->MakeList<ParserPtr>(list_layout::parsers, GetParserRow);
//     list_->UseSimpleDelete();
//     panel->AddButton("add", [this] { Add(); });
//     panel->AddEditButton([this] { list_->EditSelected([this](const ParserPtr& parser) { return Edit(parser); }); });
//     panel->AddDeleteButton();
//     panel->AddSeparator();
//     panel->AddImportExportButtons<PageParser>([this](ParserPtr parser) { AddParser(parser); });
//     panel->AddDefaultsButton(GetDefaultParsers, [this](ParserPtr parser) { AddParser(parser); });
//
// GUI thread only.
class BetterListCtrlPanel : public wxPanel {
public:
    using Callback = std::function<void()>;
    using EnabledCheck = std::function<bool()>;

    explicit BetterListCtrlPanel(wxWindow* parent);

    // Call one of these once, before adding buttons. The list of SetListCtrl is a child of this panel.
    template <class Data, auto KEY_OF = std::identity{}>
    BetterListCtrl<Data, KEY_OF>* MakeList(const ListLayout& layout,
                                           typename BetterListCtrl<Data, KEY_OF>::RowFunction get_row) {
        auto* list = new BetterListCtrl<Data, KEY_OF>(this, layout, std::move(get_row));
        SetListCtrl(list);
        return list;
    }
    void SetListCtrl(ListCtrlBase* list);

    // A check is asked at once, after each change of the list's rows or selection, and by UpdateButtons.
    BetterButton* AddButton(std::string_view label, Callback callback, Enabled enabled = Enabled::ALWAYS);
    BetterButton* AddButton(std::string_view label, Callback callback, EnabledCheck is_enabled);
    MenuButton* AddMenuButton(std::string_view label, MenuItems items, Enabled enabled = Enabled::ALWAYS);
    MenuButton* AddMenuButton(std::string_view label, MenuItems items, EnabledCheck is_enabled);
    void AddEditButton(Callback edit, std::string_view label = "edit");  // on selection; also the list's activation
    void AddDeleteButton();                                              // does what the delete key does
    void AddSeparator();
    void AddWindow(wxWindow* window);  // a child of this panel
    void NewButtonRow();
    void UpdateButtons();

    // `get_defaults` returns pointers to named objects; `add` puts one into the list. The list is sorted afterwards.
    template <class GetDefaults, class Add>
    void AddDefaultsButton(GetDefaults get_defaults, Add add) {
        AddDefaultsMenuButton([get_defaults, add] {
            DefaultAdders adders;
            for (const auto& object : get_defaults())
                adders.emplace_back(object->GetName(), [add, object] { add(object); });
            return adders;
        });
    }

    // Adds "export", "import" and "duplicate", and accepts dropped PNG files. The list holds pointers to serialisable
    // objects; `add` puts a new one of the permitted types into it. The list is sorted afterwards.
    template <class... PermittedTypes, class Add>
    void AddImportExportButtons(const Add& add) {
        AddExchangeButtons(ObjectExchange::MakeImporters<PermittedTypes...>(add));
    }
    void ImportFromDragDrop(const std::vector<std::filesystem::path>& paths);

private:
    template <class Button>
    Button* AddCheckedButton(Button* button, EnabledCheck is_enabled);
    EnabledCheck MakeCheck(Enabled enabled) const;
    void AddDefaultsMenuButton(std::function<DefaultAdders()> get_defaults);
    void AddExchangeButtons(std::vector<ObjectExchange::Importer> importers);

    ListCtrlBase* list_ = nullptr;
    wxBoxSizer* column_;
    wxBoxSizer* button_row_ = nullptr;
    std::vector<std::pair<wxWindow*, EnabledCheck>> checked_buttons_;
    std::unique_ptr<ObjectExchange> exchange_;
};

}  // namespace tarvel::client
