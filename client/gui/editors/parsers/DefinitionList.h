#pragma once

#include <functional>

#include "client/gui/widgets/lists/BetterListCtrlPanel.h"

namespace tarvel::client {

// A list of named definitions (parsers, URL classes, generators, login scripts) with the buttons to add, edit, delete,
// import and export them. GUI thread only.
//
// Links and subscriptions refer to definitions by key. So whatever enters the list gets a new key and a free name, and
// an edited definition keeps its key.
template <class T>
class DefinitionList : public BetterListCtrlPanel {
public:
    using Ptr = std::shared_ptr<const T>;

    struct Setup {
        const ListLayout& layout;
        std::function<ListRow(const Ptr&)> get_row;
        std::string new_name;                                // of the definition that "add" begins with
        std::function<std::optional<Ptr>(const Ptr&)> edit;  // nullopt on cancel
        void (T::*regenerate_key)();
        std::vector<Ptr> (*get_defaults)();
        std::function<std::set<std::string>()> get_other_names = {};  // names that are taken outside this list
    };

    DefinitionList(wxWindow* parent, Setup setup, const std::vector<Ptr>& definitions)
        : BetterListCtrlPanel(parent),
          regenerate_key_(setup.regenerate_key),
          get_other_names_(std::move(setup.get_other_names)) {
        list_ = MakeList<Ptr>(setup.layout, std::move(setup.get_row));
        list_->UseSimpleDelete();
        list_->SetData(definitions);

        const auto add = [this](const Ptr& definition) { Add(definition); };
        AddButton("add", [this, edit = setup.edit, name = setup.new_name] {
            if (const auto edited = edit(std::make_shared<const T>(name))) {
                list_->SelectNone();
                list_->SelectDatas({Add(*edited)});
                list_->Sort();
            }
        });
        AddEditButton([this, edit = setup.edit] {
            list_->EditSelected([&](const Ptr& definition) -> Ptr {
                const auto edited = edit(definition);
                return edited ? CopyUnderFreeName(**edited, definition) : nullptr;
            });
        });
        AddDeleteButton();
        AddSeparator();
        AddImportExportButtons<T>(add);
        AddSeparator();
        AddDefaultsButton(setup.get_defaults, add);
    }

    BetterListCtrl<Ptr>& list() const { return *list_; }
    std::vector<Ptr> GetValue() const { return list_->GetData(); }

private:
    std::shared_ptr<T> CopyUnderFreeName(const T& definition, const Ptr& replaced) const {
        std::set<std::string> names = list_->GetNames(replaced);
        if (get_other_names_) names.merge(get_other_names_());
        auto copy = std::make_shared<T>(definition);
        copy->SetNonDupeName(names);
        return copy;
    }

    Ptr Add(const Ptr& definition) {
        const std::shared_ptr<T> copy = CopyUnderFreeName(*definition, nullptr);
        ((*copy).*regenerate_key_)();
        list_->AddData(copy);
        return copy;
    }

    void (T::* const regenerate_key_)();
    const std::function<std::set<std::string>()> get_other_names_;
    BetterListCtrl<Ptr>* list_;
};

}  // namespace tarvel::client
