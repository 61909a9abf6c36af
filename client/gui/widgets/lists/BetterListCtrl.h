#pragma once

#include <algorithm>
#include <concepts>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <type_traits>
#include <unordered_map>
#include <utility>
#include <vector>

#include <wx/weakref.h>

#include "client/gui/widgets/lists/ListCtrlBase.h"
#include "foundation/base/serialisation/Serialisable.h"

namespace tarvel::client {

// A table of objects that is sorted by a click on a column. Its owner says how an object becomes a row:
//
//     list_ = new BetterListCtrl<FolderPtr>(parent, list_layout::import_folders, [](const FolderPtr& folder) {
//         return ListRow{folder->name, folder->path, folder->paused ? "yes" : "", {pretty_period, folder->period}};
//     });
//     list_->UseSimpleDelete();
//     list_->OnActivate([this] { list_->EditSelected([this](const FolderPtr& folder) { return Edit(folder); }); });
//     list_->SetData(folders);
//
// Each object is listed at most once, and is found by its key, which needs std::hash or operator<. The key is the data
// itself, so a pointer is found by identity (change the object freely, then call UpdateDatas) and a value by equality.
// For a struct with a key field, name the field: BetterListCtrl<Usage, &Usage::network_context>.
//
// The row function runs once for each add or update, never for painting or sorting. GUI thread only.
template <class Data, auto KEY_OF = std::identity{}>
class BetterListCtrl : public ListCtrlBase {
public:
    using RowFunction = std::function<ListRow(const Data&)>;

    BetterListCtrl(wxWindow* parent, const ListLayout& layout, RowFunction get_row)
        : ListCtrlBase(parent, layout), get_row_(std::move(get_row)) {}

    // ---- reading, in row order

    std::vector<Data> GetData() const {
        std::vector<Data> datas;
        datas.reserve(GetCount());
        for (const auto& row : GetRows()) datas.push_back(DataOf(*row));
        return datas;
    }
    std::vector<Data> GetSelected() const {
        std::vector<Data> datas;
        for (Row* row : GetSelectedRows()) datas.push_back(DataOf(*row));
        return datas;
    }
    std::optional<Data> GetFirstSelected() const {
        const long position = GetNextItem(-1, wxLIST_NEXT_ALL, wxLIST_STATE_SELECTED);
        if (position < 0) return std::nullopt;
        return DataOf(*GetRows()[position]);
    }
    bool HasData(const Data& data) const { return Find(data) != nullptr; }
    // Whether these are the contents, in any order.
    bool HasExactly(const std::vector<Data>& datas) const {
        return GetCount() == datas.size() &&
               std::ranges::all_of(datas, [this](const Data& data) { return HasData(data); });
    }

    // ---- changing. `datas` is any collection. Data that is not listed is ignored, except by the first three.

    // Appends without sorting, and skips data that is already listed.
    void AddData(const Data& data) { AddDatas({data}); }
    template <class Datas = std::vector<Data>>
    void AddDatas(const Datas& datas) {
        for (const Data& data : datas) {
            if (!Find(data)) Append(data);
        }
        RowsChanged();
    }

    // Makes these the contents, and sorts. Rows that stay keep their selection.
    template <class Datas = std::vector<Data>>
    void SetData(const Datas& datas) {
        if constexpr (requires { index_.reserve(1); }) index_.reserve(std::size(datas));
        std::vector<bool> keep(GetCount());
        for (const Data& data : datas) {
            if (DataRow* row = Find(data)) {
                UpdateRow(*row, data);
                keep[row->position] = true;
            } else {
                Append(data);
                keep.push_back(true);
            }
        }
        std::vector<Row*> dropped;
        for (const auto& row : GetRows()) {
            if (!keep[row->position]) dropped.push_back(row.get());
        }
        DeleteRows(dropped);
        Sort();
    }

    // Makes the rows anew, without sorting. Returns true if a value in the sort column changed.
    template <class Datas = std::vector<Data>>
    bool UpdateDatas(const Datas& datas) {
        bool needs_sort = false;
        for (const Data& data : datas) {
            if (DataRow* row = Find(data)) needs_sort |= UpdateRow(*row, data);
        }
        RowsChanged();
        return needs_sort;
    }
    bool UpdateDatas() { return UpdateDatas(GetData()); }

    // The row keeps its place and selection. If `new_data` is listed already, the old row is only deleted.
    void ReplaceData(const Data& old_data, const Data& new_data) {
        DataRow* row = Find(old_data);
        if (!row) return;
        if (DataRow* other = Find(new_data); other && other != row) return DeleteRows({row});
        const Key old_key = KeyOf(row->data);
        UpdateRow(*row, new_data);
        index_.erase(old_key);
        index_.emplace(KeyOf(new_data), row);
        RowsChanged();
    }

    // Replaces each selected object by what `edit` returns for it, then sorts. std::nullopt, or a null pointer, ends
    // the run: the user cancelled.
    template <class Edit>
    void EditSelected(Edit edit) {
        const wxWeakRef<wxWindow> alive(this);
        for (const Data& data : GetSelected()) {
            std::optional<Data> edited = edit(data);
            if (!alive) return;
            if (!edited) break;
            if constexpr (requires { edited->get() == nullptr; }) {
                if (!*edited) break;
            }
            ReplaceData(data, *edited);
        }
        Sort();
    }

    template <class Datas = std::vector<Data>>
    void DeleteDatas(const Datas& datas) {
        DeleteRows(FindAll(datas));
    }

    // Adds to the selection.
    template <class Datas = std::vector<Data>>
    void SelectDatas(const Datas& datas) {
        SelectRows(FindAll(datas));
    }

    // ---- lists of pointers to serialisable objects

    // The names in use, for SetNonDupeName. `except` is the object that is being replaced.
    std::set<std::string> GetNames(const std::type_identity_t<Data>& except = {}) const {
        std::set<std::string> names;
        for (const auto& row : GetRows()) {
            if (DataOf(*row) != except) names.insert(DataOf(*row)->GetName());
        }
        return names;
    }

    std::vector<std::shared_ptr<const SerialisableBase>> GetSelectedObjects() const override {
        std::vector<std::shared_ptr<const SerialisableBase>> objects;
        if constexpr (std::convertible_to<Data, std::shared_ptr<const SerialisableBase>>) {
            for (Row* row : GetSelectedRows()) objects.push_back(DataOf(*row));
        }
        return objects;
    }

private:
    struct DataRow : Row {
        explicit DataRow(Data data) : data(std::move(data)) {}
        Data data;
    };
    using Key = std::remove_cvref_t<std::invoke_result_t<decltype(KEY_OF), const Data&>>;
    using Index = std::conditional_t<std::is_default_constructible_v<std::hash<Key>>, std::unordered_map<Key, DataRow*>,
                                     std::map<Key, DataRow*>>;

    static decltype(auto) KeyOf(const Data& data) { return std::invoke(KEY_OF, data); }
    static const Data& DataOf(const Row& row) { return static_cast<const DataRow&>(row).data; }

    DataRow* Find(const Data& data) const {
        auto found = index_.find(KeyOf(data));
        return found == index_.end() ? nullptr : found->second;
    }
    template <class Datas>
    std::vector<Row*> FindAll(const Datas& datas) const {
        std::vector<Row*> rows;
        for (const Data& data : datas) {
            if (DataRow* row = Find(data)) rows.push_back(row);
        }
        return rows;
    }

    void Append(const Data& data) {
        ListRow cells = get_row_(data);
        auto row = std::make_unique<DataRow>(data);
        index_.emplace(KeyOf(data), row.get());
        AppendRow(std::move(row), std::move(cells));
    }
    bool UpdateRow(DataRow& row, const Data& data) {
        ListRow cells = get_row_(data);
        row.data = data;
        return SetCells(row, std::move(cells));
    }
    void OnRowDeleted(Row& row) override { index_.erase(KeyOf(DataOf(row))); }

    const RowFunction get_row_;
    Index index_;
};

// A report list whose rows stay in the order in which they were added.
template <class Data, auto KEY_OF = std::identity{}>
class SaneListCtrl : public BetterListCtrl<Data, KEY_OF> {
public:
    SaneListCtrl(wxWindow* parent, const ListLayout& layout, typename BetterListCtrl<Data, KEY_OF>::RowFunction get_row)
        : BetterListCtrl<Data, KEY_OF>(parent, layout, std::move(get_row)) {
        this->DisableSorting();
    }
};

}  // namespace tarvel::client
