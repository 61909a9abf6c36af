#include "client/gui/editors/parsers/EditNodes.h"

#include "client/downloader/network/ParseNodeContentLink.h"
#include "client/gui/editors/parsers/EditContentParserPanel.h"
#include "client/gui/editors/parsers/EditParseNodeContentLinkPanel.h"
#include "client/gui/editors/parsers/EditorHelpers.h"
#include "client/gui/editors/parsers/LookupEditorParts.h"
#include "client/gui/widgets/controls/Kit.h"

namespace tarvel::client {

namespace {

constexpr ListLayout NODES_LAYOUT{"nodes", 8, 30, {{{"name", 20}, {"node type", 12}, {"produces", STRETCH}}}};

ListRow GetNodeRow(const std::shared_ptr<const SerialisableBase>& node) {
    const auto* parser = dynamic_cast<const ContentParser*>(node.get());
    const auto texts =
        parser ? parser->ToPrettyStrings() : dynamic_cast<const ParseNodeContentLink&>(*node).ToPrettyStrings();
    return ListRow(texts.begin(), texts.end());
}

}  // namespace

EditNodes::EditNodes(wxWindow* parent, GUIContext& context, const LookupNodes& nodes, TextCallable get_referral_url,
                     TextCallable get_example_data)
    : BetterListCtrlPanel(parent),
      context_(context),
      get_referral_url_(std::move(get_referral_url)),
      get_example_data_(std::move(get_example_data)) {
    list_ = new SaneListCtrl<NodePtr>(this, FitListToDisplay(NODES_LAYOUT), GetNodeRow);
    SetListCtrl(list_);
    list_->UseSimpleDelete();
    for (const LookupNode& node : nodes) {
        if (const auto* parser = std::get_if<ContentParser>(&node)) {
            list_->AddData(std::make_shared<ContentParser>(*parser));
        } else {
            list_->AddData(std::make_shared<ParseNodeContentLink>(*std::get<1>(node)));
        }
    }

    AddMenuButton(
        "add", {
                   MenuItem::Normal("content node", "A node that parses the given data for content.",
                                    [this] { AddNew(std::make_shared<ContentParser>(), "edit content node"); }),
                   MenuItem::Normal("link node", "A node that parses the given data for a link, which it then pursues.",
                                    [this] { AddNew(std::make_shared<ParseNodeContentLink>(), "edit link node"); }),
               });
    AddButton(
        "copy", [this] { ToClipboard(BundleObjects(list_->GetSelected())->DumpToString()); }, Enabled::ON_SELECTION);
    AddButton("paste", [this] {
        ImportLookupObjectsFromClipboard(this, [this](const SerialisablePtr& object) {
            const int type = object->GetSerialisableType();
            const bool is_node =
                type == ContentParser::SERIALISABLE_TYPE || type == ParseNodeContentLink::SERIALISABLE_TYPE;
            if (is_node) list_->AddData(object);
            return is_node;
        });
    });
    AddButton(
        "duplicate",
        [this] {
            for (const NodePtr& node : list_->GetSelected()) list_->AddData(node->Duplicate());
        },
        Enabled::ON_SELECTION);
    AddEditButton([this] { Edit(); });
    AddDeleteButton();
}

EditNodes::NodePtr EditNodes::RunEditor(const NodePtr& node, const char* title) {
    if (const auto* parser = dynamic_cast<const ContentParser*>(node.get())) {
        auto edited = EditInDialog<EditContentParserPanel>(
            this, NestedTitle(title), context_, *parser, TestContext{{}, get_example_data_()},
            std::vector<ContentType>{CONTENT_TYPE_MAPPINGS, CONTENT_TYPE_VETO});
        return edited ? std::make_shared<ContentParser>(std::move(*edited)) : nullptr;
    }
    const auto& link = dynamic_cast<const ParseNodeContentLink&>(*node);
    return EditInDialog<EditParseNodeContentLinkPanel>(this, NestedTitle(title), context_, link, get_referral_url_(),
                                                       get_example_data_())
        .value_or(nullptr);
}

void EditNodes::AddNew(const NodePtr& node, const char* title) {
    if (const NodePtr edited = RunEditor(node, title)) list_->AddData(edited);
}

void EditNodes::Edit() {
    const auto alive = GetWindowToken(this);
    for (const NodePtr& node : list_->GetSelected()) {
        const NodePtr edited = RunEditor(node, "edit node");
        if (alive.expired()) return;
        if (edited) list_->ReplaceData(node, edited);
    }
}

LookupNodes EditNodes::GetValue() const {
    LookupNodes nodes;
    for (const NodePtr& node : list_->GetData()) {
        if (const auto* parser = dynamic_cast<const ContentParser*>(node.get())) {
            nodes.emplace_back(*parser);
        } else {
            nodes.emplace_back(std::dynamic_pointer_cast<const ParseNodeContentLink>(node));
        }
    }
    return nodes;
}

}  // namespace tarvel::client
