#pragma once

#include "client/downloader/importers/SubscriptionQuery.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "client/gui/widgets/windows/Panels.h"

namespace tarvel::client {

class BetterStaticText;
class CheckBox;
class NoneableTextCtrl;
class TagImportOptionsButton;
class TextCtrl;

// Edits a duplicate of one query of a subscription, its import queue and gallery log included.
class EditSubscriptionQueryPanel : public EditPanel<SubscriptionQueryPtr> {
public:
    // The example is the text that a new query of this subscription begins with.
    EditSubscriptionQueryPanel(wxWindow* parent, GUIContext& context, const std::string& example,
                               const SubscriptionQuery& query);

    SubscriptionQueryPtr GetValue() override;

protected:
    std::string DescribeValue() override;

private:
    void ShowNextCheck();

    const SubscriptionQueryPtr query_;
    BetterStaticText* next_check_;
    NoneableTextCtrl* display_name_;
    TextCtrl* query_text_;
    CheckBox* check_now_;
    CheckBox* paused_;
    TagImportOptionsButton* tag_options_;
};

}  // namespace tarvel::client
