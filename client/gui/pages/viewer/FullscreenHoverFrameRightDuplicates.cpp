#include "client/gui/pages/viewer/FullscreenHoverFrameRightDuplicates.h"

#include <algorithm>

#include "client/gui/pages/commands/DuplicateTopics.h"
#include "client/gui/pages/commands/MergeOptionsDialogs.h"
#include "client/gui/pages/viewer/Canvas.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/questions/EditNoneableIntegerPanel.h"
#include "client/gui/widgets/windows/CanvasTopics.h"
#include "client/media/lists/MediaOptions.h"
#include "client/media/lists/PageTopics.h"

namespace tarvel::client {

namespace {

constexpr const char* STATEMENT_KEYS[] = {"filesize", "resolution",    "ratio",        "mime",
                                          "num_tags", "time_imported", "jpeg_quality", "pixel_duplicates"};

Colour GetScoreColour(int score) {
    if (score == 0) return COLOUR_BLUE;
    return score > 0 ? COLOUR_GREEN : COLOUR_RED;
}

}  // namespace

FullscreenHoverFrameRightDuplicates::FullscreenHoverFrameRightDuplicates(Canvas& canvas)
    : FullscreenHoverFrame(canvas, /*always_on_top=*/true) {
    index_text_ = new BetterStaticText(this);
    wxBoxSizer* column = Column({
        Row({
            NewCommandButton(GlobalBMPs::first, "go back a pair", "duplicate_filter_back"),
            NewCommandButton(GlobalBMPs::previous, "previous", "view_previous"),
            Stretch(),
            index_text_,
            Stretch(),
            NewCommandButton(GlobalBMPs::next_bmp, "next", "view_next"),
            NewCommandButton(GlobalBMPs::last, "show a different pair", "duplicate_filter_skip"),
        }),
        EvenRow({
            NewButton(GlobalBMPs::delete_bmp, "send to trash", [this] { SendTopic(topic::canvas_delete); }),
            NewButton(GlobalBMPs::cog, "settings", [this] { ShowSettingsMenu(); }),
            NewButton(GlobalBMPs::stop, "close filter", [this] { SendTopic(topic::canvas_close); }),
        }),
        MakeDecisionBox("they are duplicates",
                        {{"this is better, and delete the other",
                          "The file on show is the better one. The other is deleted when you commit.",
                          "duplicate_filter_this_is_better_and_delete_other"},
                         {"this is better, but keep both", "The file on show is the better one. Nothing is deleted.",
                          "duplicate_filter_this_is_better_but_keep_both"},
                         {"they are the same quality", "The files are duplicates, and neither is better.",
                          "duplicate_filter_exactly_the_same"}}),
        MakeDecisionBox(
            "other",
            {{"they are related alternates", "The files are not duplicates, but versions of one work.",
              "duplicate_filter_alternates"},
             {"they are not related", "The files only happen to look alike.", "duplicate_filter_false_positive"},
             {"custom action", "Choose the relationship, what is merged and what is deleted.",
              "duplicate_filter_custom_action"}}),
    });
    const int wrap_width = column->CalcMin().x - GetCharWidth();  // a long statement must not move the buttons
    for (const char* key : STATEMENT_KEYS) {
        BetterStaticText* text = statement_texts_[key] = new BetterStaticText(this);
        text->SetWrapWidth(wrap_width);
        AddToSizer(column, text);
    }
    full_size_ = column->CalcMin();
    SetSizer(column);

    tasks_.Subscribe(topic::canvas_new_index_string, [this](const Bytes& key, const std::string& index) {
        if (key == canvas_key_ && std::exchange(index_, index) != index) Invalidate();
    });
    tasks_.Subscribe(topic::canvas_new_duplicate_pair,
                     [this](const Bytes& key, const MediaResultPtr& shown, const MediaResultPtr& other) {
                         if (key == canvas_key_) Compare(shown, other);
                     });
}

wxWindow* FullscreenHoverFrameRightDuplicates::MakeDecisionBox(std::string_view title,
                                                               const std::vector<DecisionButton>& buttons) {
    auto* box = new StaticBox(this, title);
    box->SetCanFocus(false);
    for (const DecisionButton& decision : buttons) {
        auto* button =
            new BetterButton(box, decision.label, [this, command = decision.command] { SendCommand(command); });
        button->SetToolTipWithShortcuts(decision.tooltip, decision.command);
        button->SetCanFocus(false);
        box->Add(button);
    }
    return box;
}

void FullscreenHoverFrameRightDuplicates::UpdateControls() {
    index_text_->SetText(index_);
    for (const auto& [key, text] : statement_texts_) {
        const auto statement = std::ranges::find(statements_, key, &DuplicateComparison::Statement::key);
        const bool present = current_media_ && statement != statements_.end();
        if (present) {
            text->SetText(statement->text);
            SetTextColour(text, GetScoreColour(statement->score));
        }
        text->Show(present);
    }
}

void FullscreenHoverFrameRightDuplicates::Compare(const MediaResultPtr& shown, const MediaResultPtr& other) {
    const auto show = [this, number = ++num_comparisons_](std::vector<DuplicateComparison::Statement> statements) {
        if (number != num_comparisons_) return;
        statements_ = std::move(statements);
        Invalidate();
    };
    // A file that cannot be read has its error reported by the canvas.
    tasks_.Run("compare duplicates",
               [&comparison = context_.duplicate_comparison(), scores = context_.media_options().GetDuplicateScores(),
                shown, other] { return comparison.GetDuplicateComparisonStatements(*shown, *other, scores); },
               show, {.on_error = [show](const std::exception_ptr&) { show({}); }});
}

void FullscreenHoverFrameRightDuplicates::ShowSettingsMenu() {
    wxMenu* menu = CreateMenu();
    for (const MenuItem& item : MakeMergeOptionsMenuItems(this, context_)) item.AppendTo(menu);
    AppendSeparator(menu);
    AppendMenuItem(menu, "edit background lighten/darken switch intensity",
                   "Edit how much the background changes when you switch between the two files.",
                   [this] { EditBackgroundSwitchIntensity(); });
    ShowPopupMenu(this, menu);
}

void FullscreenHoverFrameRightDuplicates::EditBackgroundSwitchIntensity() {
    GUIContext& context = context_;
    const auto intensity = EditInDialog<EditNoneableIntegerPanel>(
        this, "edit lighten/darken intensity",
        context.options().GetNoneableInteger("duplicate_background_switch_intensity"),
        NoneableSpinOptions{.message = "intensity", .none_phrase = "do not change", .min = 1, .max = 9});
    if (!intensity) return;
    context.options().SetNoneableInteger("duplicate_background_switch_intensity", *intensity);
    context.SaveClientOptions();
    context.publisher().pub(topic::notify_new_colourset);
}

}  // namespace tarvel::client
