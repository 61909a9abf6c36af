#pragma once

#include "client/downloader/domains/GalleryURLGenerator.h"
#include "client/gui/widgets/lists/BetterListCtrl.h"
#include "client/gui/widgets/windows/Panels.h"

namespace tarvel::client {

class TextCtrl;

// Edits a nested gallery URL generator, keeping its key. Members that are not available are dropped on OK.
class EditNGUGPanel : public EditPanel<std::shared_ptr<const NestedGalleryURLGenerator>> {
public:
    EditNGUGPanel(wxWindow* parent, const NestedGalleryURLGenerator& ngug, std::vector<GUGPtr> available_gugs);

    std::shared_ptr<const NestedGalleryURLGenerator> GetValue() override;

private:
    using MemberPtr = std::shared_ptr<const GUGKeyAndName>;

    void Add();

    const Bytes key_;
    const std::vector<GUGPtr> available_gugs_;
    const std::vector<MemberPtr> initial_members_;
    TextCtrl* name_;
    TextCtrl* initial_search_text_;
    BetterListCtrl<MemberPtr>* members_;
};

}  // namespace tarvel::client
