#include "client/gui/manage/options/editors/EditTagSummaryGeneratorPanel.h"

#include "client/gui/widgets/controls/ColourControls.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/lists/EditableListBoxes.h"
#include "client/gui/widgets/questions/Questions.h"
#include "foundation/base/text/Tags.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {
namespace {

using SummaryRow = TagSummaryGenerator::Row;

std::string DescribeRow(const SummaryRow& row) {
    return fmt::format(R"({} | prefix: "{}" | separator: "{}")",
                       row.tag_namespace.empty() ? "unnamespaced" : row.tag_namespace, row.prefix, row.separator);
}

std::optional<SummaryRow> EditRow(wxWindow* parent, SummaryRow row) {
    const std::pair<const char*, std::string*> fields[] = {
        {"Edit namespace.", &row.tag_namespace}, {"Edit prefix.", &row.prefix}, {"Edit separator.", &row.separator}};
    for (const auto& [message, field] : fields) {
        const auto text = EnterText(parent, message, {.default_text = *field, .allow_blank = true});
        if (!text) return std::nullopt;
        *field = *text;
    }
    row.tag_namespace = ToLower(Trim(row.tag_namespace));
    return row;
}

}  // namespace

EditTagSummaryGeneratorPanel::EditTagSummaryGeneratorPanel(wxWindow* parent, const TagSummaryGenerator& generator)
    : EditPanel(parent) {
    auto* shows = new StaticBox(this, "shows");
    show_ = new CheckBox(shows, generator.show);
    shows->Add(WrapInGrid(shows, {{"currently shows (turn off to hide): ", show_}}));

    auto* edit = new StaticBox(this, "edit");
    background_colour_ = new AlphaColourControl(edit, generator.background_colour);
    text_colour_ = new AlphaColourControl(edit, generator.text_colour);
    rows_ = new QueueListBox<SummaryRow>(
        edit, 8, DescribeRow, [this] { return EditRow(this, {"", "", ", "}); },
        [this](const SummaryRow& row) { return EditRow(this, row); });
    rows_->AddDatas(generator.rows);
    separator_ = new TextCtrl(edit, generator.separator);
    edit->Add({
        new BetterStaticText(edit, "The colours only work for the thumbnails right now!"),
        WrapInGrid(edit, {{"background colour: ", background_colour_}, {"text colour: ", text_colour_}}),
        Grow(rows_),
        WrapInText(separator_, edit, "separator"),
    });

    auto* example = new StaticBox(this, "example");
    example_tags_ = new SaneMultilineTextCtrl(example, JoinTexts(generator.example_tags, "\n"));
    auto* summary = new TextCtrl(example, generator.GenerateExampleSummary(), wxTE_READONLY);
    example->Add({
        WrappedText(example, "Enter some newline-separated tags here to see what your current object would generate.",
                    400),
        Grow(example_tags_),
        summary,
    });

    SetSizer(Column({shows, Grow(Row({Grow(edit), Grow(example)}))}));

    const auto update_summary = [this, summary] { summary->SetText(GetValue().GenerateExampleSummary()); };
    show_->OnChange(update_summary);
    rows_->OnChange(update_summary);
    separator_->OnChange(update_summary);
    example_tags_->OnChange(update_summary);
}

TagSummaryGenerator EditTagSummaryGeneratorPanel::GetValue() {
    TagSummaryGenerator generator;
    generator.background_colour = background_colour_->GetValue();
    generator.text_colour = text_colour_->GetValue();
    generator.rows = rows_->GetData();
    generator.separator = separator_->GetText();
    const auto tags = CleanTags(DeserialiseNewlinedTexts(example_tags_->GetText()));
    generator.example_tags.assign(tags.begin(), tags.end());
    generator.show = show_->GetValue();
    return generator;
}

TagSummaryGeneratorButton::TagSummaryGeneratorButton(wxWindow* parent, TagSummaryGenerator generator)
    : BetterButton(parent, generator.GenerateExampleSummary(), [this] { Edit(); }), generator_(std::move(generator)) {}

void TagSummaryGeneratorButton::Edit() {
    if (auto edited = EditInDialog<EditTagSummaryGeneratorPanel>(this, "edit tag summary", generator_)) {
        generator_ = std::move(*edited);
        SetText(generator_.GenerateExampleSummary());
    }
}

}  // namespace tarvel::client
