#pragma once

#include <concepts>
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include <wx/panel.h>

#include "client/gui/widgets/lists/ListBoxEvent.h"
#include "client/gui/widgets/lists/ObjectExchange.h"

class wxBoxSizer;
class wxListBox;

// Short lists of objects, one line each, with buttons to edit them:
//
//     urls_ = new AddEditDeleteListBox<std::string>(this, 6, std::identity{},
//         [this] { return EnterText(this, "Enter example URL."); },
//         [this](const std::string& url) { return EnterText(this, "Enter example URL.", {.default_text = url}); });
//
// The add and edit functions cancel by returning std::nullopt or by throwing VetoException. GUI thread only.

namespace tarvel::client {

// The list box and its buttons. The subclass holds the objects, in the order of the rows.
class EditableListBoxBase : public wxPanel {
public:
    size_t GetCount() const;
    wxListBox* GetListBox() const { return box_; }
    // Adds a callback for changes of the contents or their order, which queue EVT_LIST_BOX.
    void OnChange(std::function<void()> callback);
    void AddSeparator();

protected:
    EditableListBoxBase(wxWindow* parent, int height_in_rows, bool single_selection);

    void MakeAddEditDeleteButtons();
    void MakeQueueButtons(bool can_add, bool can_edit);
    void AddDefaultsMenuButton(std::function<DefaultAdders()> get_defaults);
    void AddExchangeButtons(std::vector<ObjectExchange::Importer> importers,
                            std::function<ObjectExchange::Objects()> get_selected);

    std::vector<size_t> GetSelectedIndices() const;  // ascending
    void AppendLine(const std::string& text);
    void SetLine(size_t index, const std::string& text);
    void DeleteRow(size_t index);
    void SelectOnly(size_t index);

    virtual bool ConfirmDelete();  // asks the user
    virtual void AddObject() = 0;
    virtual bool EditObject(size_t index) = 0;  // false if the user cancelled
    virtual void EraseObject(size_t index) = 0;
    virtual void SwapObjects(size_t a, size_t b) = 0;

private:
    wxWindow* OnlyOnSelection(wxWindow* button);
    void AddToButtonRow(wxWindow* button);
    void MakeEditButton();
    void Add();
    void EditSelected();
    void DeleteSelected();
    void MoveSelected(int direction);
    void UpdateButtons();
    void Changed();

    wxListBox* box_;
    wxBoxSizer* list_row_;
    wxBoxSizer* button_row_;
    std::vector<wxWindow*> selection_buttons_;
    bool change_queued_ = false;
    std::unique_ptr<ObjectExchange> exchange_;
};

template <class T>
class EditableListBox : public EditableListBoxBase {
public:
    using ToText = std::function<std::string(const T&)>;
    using AddFunction = std::function<std::optional<T>()>;
    using EditFunction = std::function<std::optional<T>(const T&)>;

    void AddData(T data) {
        Prepare(data, datas_.size());
        AppendLine(to_text_(data));
        datas_.push_back(std::move(data));
    }
    template <class Datas = std::vector<T>>
    void AddDatas(const Datas& datas) {
        for (const T& data : datas) AddData(data);
    }

    const std::vector<T>& GetData() const { return datas_; }
    const std::vector<T>& GetValue() const { return datas_; }
    std::vector<T> GetSelected() const {
        std::vector<T> selected;
        for (size_t index : GetSelectedIndices()) selected.push_back(datas_[index]);
        return selected;
    }

protected:
    EditableListBox(wxWindow* parent, int height_in_rows, ToText to_text, AddFunction add, EditFunction edit,
                    bool single_selection = false)
        : EditableListBoxBase(parent, height_in_rows, single_selection),
          to_text_(std::move(to_text)),
          add_(std::move(add)),
          edit_(std::move(edit)) {}

    virtual void Prepare(T& /*data*/, size_t /*index*/) {}  // before an object takes this row

    const ToText to_text_;

private:
    void AddObject() override {
        std::optional<T> data = add_();
        if (!data) return;
        AddData(std::move(*data));
        SelectOnly(datas_.size() - 1);
    }
    bool EditObject(size_t index) override {
        std::optional<T> data = edit_(T(datas_[index]));
        if (!data || index >= datas_.size()) return false;
        Prepare(*data, index);
        SetLine(index, to_text_(*data));
        datas_[index] = std::move(*data);
        return true;
    }
    void EraseObject(size_t index) override { datas_.erase(datas_.begin() + static_cast<std::ptrdiff_t>(index)); }
    void SwapObjects(size_t a, size_t b) override { std::swap(datas_[a], datas_[b]); }

    const AddFunction add_;
    const EditFunction edit_;
    std::vector<T> datas_;
};

// An unordered collection, with "add", "edit" and "delete".
template <class T>
class AddEditDeleteListBox : public EditableListBox<T> {
    using Base = EditableListBox<T>;

public:
    AddEditDeleteListBox(wxWindow* parent, int height_in_rows, typename Base::ToText to_text,
                         typename Base::AddFunction add, typename Base::EditFunction edit)
        : Base(parent, height_in_rows, std::move(to_text), std::move(add), std::move(edit)) {
        this->MakeAddEditDeleteButtons();
    }

    template <class GetDefaults>
    void AddDefaultsButton(GetDefaults get_defaults) {
        this->AddDefaultsMenuButton([this, get_defaults] {
            DefaultAdders adders;
            for (const T& data : get_defaults())
                adders.emplace_back(this->to_text_(data), [this, data] { this->AddData(data); });
            return adders;
        });
    }

    // For lists of pointers to serialisable objects.
    template <class... PermittedTypes>
    void AddImportExportButtons() {
        const auto add = [this](T data) { this->AddData(std::move(data)); };
        this->AddExchangeButtons(ObjectExchange::MakeImporters<PermittedTypes...>(add), [this] {
            const std::vector<T> selected = this->GetSelected();
            return ObjectExchange::Objects(selected.begin(), selected.end());
        });
    }
};

// Holds pointers to named objects. One whose name is taken is replaced by a renamed duplicate.
template <class T>
class AddEditDeleteListBoxUniqueNamedObjects : public AddEditDeleteListBox<T> {
public:
    using AddEditDeleteListBox<T>::AddEditDeleteListBox;

private:
    void Prepare(T& data, size_t index) override {
        std::set<std::string> names;
        for (size_t i = 0; i < this->GetData().size(); ++i) {
            if (i != index) names.insert(this->GetData()[i]->GetName());
        }
        if (!names.contains(data->GetName())) return;
        auto renamed = data->Duplicate();
        renamed->SetNonDupeName(names);
        data = std::move(renamed);
    }
};

// An ordered list, with buttons to move and remove rows. "add" and "edit" exist if their functions do.
template <class T>
class QueueListBox : public EditableListBox<T> {
    using Base = EditableListBox<T>;

public:
    QueueListBox(wxWindow* parent, int height_in_rows, typename Base::ToText to_text,
                 const typename Base::AddFunction& add = {}, const typename Base::EditFunction& edit = {})
        : Base(parent, height_in_rows, std::move(to_text), add, edit) {
        this->MakeQueueButtons(add != nullptr, edit != nullptr);
    }

    // Removes and returns the first object.
    std::optional<T> Pop() {
        if (this->GetData().empty()) return std::nullopt;
        T first = this->GetData().front();
        this->DeleteRow(0);
        return first;
    }
};

}  // namespace tarvel::client
