#include "client/gui/editors/sites/EditNetworkContextCustomHeadersPanel.h"

#include <fmt/format.h>

#include "client/gui/editors/sites/NetworkContextButton.h"
#include "client/gui/widgets/controls/Choices.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/lists/BetterListCtrlPanel.h"
#include "client/gui/widgets/lists/ListLayouts.h"

namespace tarvel::client {

namespace {

using Header = EditNetworkContextCustomHeadersPanel::Header;
using HeaderPtr = EditNetworkContextCustomHeadersPanel::HeaderPtr;

class EditHeaderPanel : public EditPanel<HeaderPtr> {
public:
    EditHeaderPanel(wxWindow* parent, GUIContext& context, const Header& header) : EditPanel(parent) {
        network_context_ = new NetworkContextButton(this, context, header.network_context,
                                                    std::vector{NETWORK_CONTEXT_GLOBAL, NETWORK_CONTEXT_DOMAIN}, false);
        name_ = new TextCtrl(this, header.name);
        value_ = new TextCtrl(this, header.header.value);
        approval_ = new BetterChoice<HeaderApproval>(this);
        for (HeaderApproval approval : {VALID_APPROVED, VALID_DENIED, VALID_UNKNOWN}) {
            approval_->Append(valid_str_lookup[approval], approval);
        }
        approval_->SetValue(header.header.approval);
        reason_ = new TextCtrl(this, header.header.reason);
        SetMinSizeInCharacters(reason_, 60);
        SetSizer(WrapInGrid(this, {{"context: ", network_context_},
                                   {"name: ", name_},
                                   {"value: ", value_},
                                   {"approval: ", approval_},
                                   {"reason: ", reason_}}));
        SetFocusLater(name_);
    }

    HeaderPtr GetValue() override {
        return std::make_shared<Header>(Header{network_context_->GetValue(),
                                               name_->GetText(),
                                               {value_->GetText(), approval_->GetValue(), reason_->GetText()}});
    }

protected:
    std::string DescribeValue() override {
        const HeaderPtr value = GetValue();
        return DescribeData(
            NetworkContextsToCustomHeaderDicts{{value->network_context, {{value->name, value->header}}}});
    }

private:
    NetworkContextButton* network_context_;
    TextCtrl* name_;
    TextCtrl* value_;
    BetterChoice<HeaderApproval>* approval_;
    TextCtrl* reason_;
};

ListRow GetRow(const HeaderPtr& row) {
    return {row->network_context.ToString(),
            {fmt::format("{}: {}", row->name, row->header.value), std::pair(row->name, row->header.value)},
            std::string(valid_str_lookup[row->header.approval]),
            row->header.reason};
}

}  // namespace

EditNetworkContextCustomHeadersPanel::EditNetworkContextCustomHeadersPanel(wxWindow* parent, GUIContext& context,
                                                                           const Value& headers)
    : EditPanel(parent), context_(context) {
    auto* panel = new BetterListCtrlPanel(this);
    list_ = panel->MakeList<HeaderPtr>(list_layout::network_contexts_custom_headers, GetRow);
    list_->UseSimpleDelete();
    panel->AddButton("add", [this] { Add(); });
    panel->AddEditButton([this] { list_->EditSelected([this](const HeaderPtr& row) { return Edit(*row); }); });
    panel->AddDeleteButton();

    ShowHeaders(headers);
    SetSizer(Column({Grow(panel)}));
}

void EditNetworkContextCustomHeadersPanel::ShowHeaders(const Value& headers) {
    std::vector<HeaderPtr> rows;
    for (const auto& [network_context, names_to_headers] : headers) {
        for (const auto& [name, header] : names_to_headers) {
            rows.push_back(std::make_shared<Header>(Header{network_context, name, header}));
        }
    }
    list_->SetData(rows);
}

HeaderPtr EditNetworkContextCustomHeadersPanel::Edit(const Header& header) {
    return EditInDialog<EditHeaderPanel>(this, "edit header", context_, header).value_or(nullptr);
}

void EditNetworkContextCustomHeadersPanel::Add() {
    const Header example{
        NetworkContext(NETWORK_CONTEXT_DOMAIN, std::string("example.com")),
        "Authorization",
        {"Basic dXNlcm5hbWU6cGFzc3dvcmQ=", VALID_APPROVED, "EXAMPLE REASON: HTTP header login--needed for access."}};
    if (const HeaderPtr added = Edit(example)) {
        Value headers = GetValue();
        headers[added->network_context][added->name] = added->header;
        ShowHeaders(headers);
    }
}

NetworkContextsToCustomHeaderDicts EditNetworkContextCustomHeadersPanel::GetValue() {
    Value headers;
    for (const HeaderPtr& row : list_->GetData()) headers[row->network_context][row->name] = row->header;
    return headers;
}

}  // namespace tarvel::client
