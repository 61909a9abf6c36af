#pragma once

#include <memory>
#include <vector>

#include "client/gui/widgets/windows/Panels.h"

namespace tarvel::client {

class ClientOptions;
class GUIContext;
class OptionsPage;
struct LegacyOptions;

// The options dialog's book of pages (see pages/Pages.h). Nothing is changed before CommitChanges, which never vetoes.
// GUI thread only.
class ManageOptionsPanel : public ManagePanel {
public:
    ManageOptionsPanel(wxWindow* parent, GUIContext& context);

    // Changes the options in force, and waits until the database has stored them.
    void CommitChanges() override;
    bool HasChanges() override;

private:
    GUIContext& context_;
    const std::shared_ptr<const LegacyOptions> original_legacy_;
    const std::shared_ptr<ClientOptions> original_;
    std::vector<OptionsPage*> pages_;  // in the order in which they commit
};

}  // namespace tarvel::client
