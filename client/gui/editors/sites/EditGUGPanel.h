#pragma once

#include "client/downloader/domains/GalleryURLGenerator.h"
#include "client/gui/widgets/windows/Panels.h"

namespace tarvel::client {

class TextCtrl;

// Edits a gallery URL generator, keeping its key, and shows at each change the URL that it makes of its example search.
class EditGUGPanel : public EditPanel<std::shared_ptr<const GalleryURLGenerator>> {
public:
    EditGUGPanel(wxWindow* parent, const NetworkDomainManager& domains, const GalleryURLGenerator& gug);

    std::shared_ptr<const GalleryURLGenerator> GetValue() override;

private:
    GalleryURLGenerator ReadControls() const;
    void ShowExample();

    const NetworkDomainManager& domains_;
    const Bytes key_;
    TextCtrl* name_;
    TextCtrl* url_template_;
    TextCtrl* replacement_phrase_;
    TextCtrl* separator_;
    TextCtrl* initial_search_text_;
    TextCtrl* example_search_text_;
    TextCtrl* example_url_;
    TextCtrl* matched_class_;
};

}  // namespace tarvel::client
