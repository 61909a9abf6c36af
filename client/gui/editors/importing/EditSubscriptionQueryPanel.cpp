#include "client/gui/editors/importing/EditSubscriptionQueryPanel.h"

#include <fmt/format.h>

#include "client/gui/editors/importing/FileSeedCacheStatusControl.h"
#include "client/gui/editors/importing/GallerySeedLogStatusControl.h"
#include "client/gui/editors/importing/ImportOptionsButtons.h"
#include "client/gui/editors/importing/SubscriptionTexts.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/inputs/ExampleText.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

EditSubscriptionQueryPanel::EditSubscriptionQueryPanel(wxWindow* parent, GUIContext& context,
                                                       const std::string& example, const SubscriptionQuery& query)
    : EditPanel(parent), query_(query.Duplicate()) {
    next_check_ = new BetterStaticText(this);
    SetMinSizeInCharacters(next_check_, 50);
    auto* file_status = new FileSeedCacheStatusControl(this, context);
    file_status->SetFileSeedCache(query_->GetFileSeedCache());
    auto* log_status =
        new GallerySeedLogStatusControl(this, context, {.read_only = true, .can_generate_more_pages = true});
    log_status->SetGallerySeedLog(query_->GetGallerySeedLog());

    display_name_ = new NoneableTextCtrl(this, "", "show query text", query_->GetDisplayName());
    query_text_ = new TextCtrl(this, query_->GetQueryText());
    if (query_->GetQueryText() == example) SetExample(query_text_, example);
    check_now_ = new CheckBox(this, query_->ToTuple().check_now);
    paused_ = new CheckBox(this, query_->IsPaused());
    for (CheckBox* box : {check_now_, paused_}) box->OnChange([this] { ShowNextCheck(); });
    query_text_->OnChange([this] { ShowNextCheck(); });
    tag_options_ = new TagImportOptionsButton(this, context, query_->GetTagImportOptions(), false);

    ShowNextCheck();
    SetSizer(Column({next_check_, file_status, log_status,
                     WrapInGrid(this, {{"optional display name: ", display_name_},
                                       {"query text: ", query_text_},
                                       {"check now: ", check_now_},
                                       {"paused: ", paused_}}),
                     tag_options_}));
    query_text_->OnEnter([this] { OKParent(); });
    query_text_->SelectAll();
    SetFocusLater(query_text_);
}

void EditSubscriptionQueryPanel::ShowNextCheck() {
    next_check_->SetText(fmt::format("next check: {}", GetValue()->GetNextCheckStatusString()));
}

SubscriptionQueryPtr EditSubscriptionQueryPanel::GetValue() {
    auto query = std::make_shared<SubscriptionQuery>(*query_);
    query->SetQueryAndSeeds(std::string(Trim(query_text_->GetText())), query_->GetFileSeedCache(),
                            query_->GetGallerySeedLog());
    query->SetPaused(paused_->GetValue());
    query->SetCheckNow(check_now_->GetValue());
    // Whoever corrects the text of a dead query means another one.
    if (query->IsDead() && query->GetQueryText() != query_->GetQueryText()) query->CheckNow();
    query->SetDisplayName(display_name_->GetValue());
    query->SetTagImportOptions(tag_options_->GetValue());
    return query;
}

std::string EditSubscriptionQueryPanel::DescribeValue() {
    return DescribeQuerySettings(*GetValue());
}

}  // namespace tarvel::client
