#include "client/gui/editors/sites/EditGUGPanel.h"

#include <fmt/format.h>

#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/gui/widgets/controls/Kit.h"

namespace tarvel::client {

EditGUGPanel::EditGUGPanel(wxWindow* parent, const NetworkDomainManager& domains, const GalleryURLGenerator& gug)
    : EditPanel(parent), domains_(domains), key_(gug.gug_key) {
    name_ = new TextCtrl(this, gug.GetName());
    url_template_ = new TextCtrl(this, gug.url_template);
    SetMinSizeInCharacters(url_template_, 74);
    replacement_phrase_ = new TextCtrl(this, gug.replacement_phrase);
    separator_ = new TextCtrl(this, gug.search_terms_separator);
    initial_search_text_ = new TextCtrl(this, gug.initial_search_text);
    example_search_text_ = new TextCtrl(this, gug.example_search_text);
    example_url_ = new TextCtrl(this, "", wxTE_READONLY);
    matched_class_ = new TextCtrl(this, "", wxTE_READONLY);

    for (TextCtrl* input : {url_template_, replacement_phrase_, separator_, example_search_text_})
        input->OnChange([this] { ShowExample(); });

    SetSizer(Column({WrapInGrid(this, {
                                          {"name: ", name_},
                                          {"url template: ", url_template_},
                                          {"replacement phrase: ", replacement_phrase_},
                                          {"search terms separator: ", separator_},
                                          {"initial search text (to prompt user): ", initial_search_text_},
                                          {"example search text: ", example_search_text_},
                                          {"example url: ", example_url_},
                                          {"matches as a: ", matched_class_},
                                      })}));
    ShowExample();
    SetFocusLater(name_);
}

GalleryURLGenerator EditGUGPanel::ReadControls() const {
    GalleryURLGenerator gug(name_->GetText());
    gug.gug_key = key_;
    gug.url_template = url_template_->GetText();
    gug.replacement_phrase = replacement_phrase_->GetText();
    gug.search_terms_separator = separator_->GetText();
    gug.initial_search_text = initial_search_text_->GetText();
    gug.example_search_text = example_search_text_->GetText();
    return gug;
}

void EditGUGPanel::ShowExample() {
    try {
        const std::string url = domains_.NormaliseURL(ReadControls().GetExampleURL());
        const URLClassPtr url_class = domains_.GetURLClass(url);
        example_url_->SetText(url);
        matched_class_->SetText(url_class ? fmt::format("Matched {} url class.", url_class->GetName())
                                          : "Did not match a known url class.");
    } catch (const ParseException& error) {
        example_url_->SetText(fmt::format("Could not generate - {}", error.what()));
        matched_class_->SetText("");
    }
}

std::shared_ptr<const GalleryURLGenerator> EditGUGPanel::GetValue() {
    auto gug = std::make_shared<const GalleryURLGenerator>(ReadControls());
    try {
        gug->GetExampleURL();
    } catch (const GUGException&) {
        throw VetoException("Please ensure your generator can make an example url!");
    }
    return gug;
}

}  // namespace tarvel::client
