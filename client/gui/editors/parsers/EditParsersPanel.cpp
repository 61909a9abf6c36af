#include "client/gui/editors/parsers/EditParsersPanel.h"

#include "client/downloader/domains/DefaultDefinitions.h"
#include "client/gui/editors/parsers/EditPageParserPanel.h"
#include "client/gui/editors/parsers/EditorHelpers.h"

namespace tarvel::client {

namespace {

ListRow GetParserRow(const PageParserPtr& parser) {
    return {parser->GetName(), JoinSorted(parser->GetExampleURLs(), ", "),
            ConvertParsableContentToPrettyString(parser->GetParsableContent())};
}

}  // namespace

EditParsersPanel::EditParsersPanel(wxWindow* parent, GUIContext& context, const std::vector<PageParserPtr>& parsers)
    : EditPanel(parent) {
    const auto edit = [this, &context](const PageParserPtr& parser) {
        return EditInDialog<EditPageParserPanel>(this, NestedTitle("edit parser"), context, *parser);
    };
    parsers_ = new DefinitionList<PageParser>(this,
                                              {
                                                  .layout = list_layout::parsers,
                                                  .get_row = GetParserRow,
                                                  .new_name = "new page parser",
                                                  .edit = edit,
                                                  .regenerate_key = &PageParser::RegenerateParserKey,
                                                  .get_defaults = GetDefaultParsers,
                                              },
                                              parsers);
    SetSizer(Column({Grow(parsers_)}));
}

}  // namespace tarvel::client
