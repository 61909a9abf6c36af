#pragma once

#include <string>
#include <vector>

#include "client/core/db_actions/TagActions.h"
#include "client/gui/widgets/windows/Panels.h"
#include "client/gui/widgets/windows/WindowTasks.h"

namespace tarvel::client {

// Sets which tags the client hides, for each tag service and for all of them together. GUI thread only.
class ManageTagCensorshipPanel : public ManagePanel {
public:
    // The initial value is put into the input of every page.
    ManageTagCensorshipPanel(wxWindow* parent, GUIContext& context, const std::string& initial_value = {});

    void CommitChanges() override;
    bool HasChanges() override { return loaded_ && GetRules() != original_; }

private:
    class Page;
    using Rules = std::vector<TagCensorshipRule>;

    Rules GetRules() const;

    GUIContext& context_;
    std::vector<Page*> pages_;
    Rules original_;
    bool loaded_ = false;
    WindowTasks tasks_{this};
};

}  // namespace tarvel::client
