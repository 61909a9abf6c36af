#include "client/gui/editors/sites/EditURLClassesPanel.h"

#include <fmt/format.h>

#include "client/downloader/domains/DefaultDefinitions.h"
#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/gui/editors/parsers/EditorHelpers.h"
#include "client/gui/editors/sites/EditURLClassPanel.h"
#include "client/gui/widgets/controls/Kit.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

ListRow GetURLClassRow(const URLClassPtr& url_class) {
    std::string example;
    try {
        example = url_class->Normalise(url_class->example_url);
    } catch (const ParseException&) {
        example = url_class->example_url;  // an imported class need not fit its example
    }
    return {url_class->GetName(), url_type_string_lookup[url_class->url_type], example};
}

}  // namespace

EditURLClassesPanel::EditURLClassesPanel(wxWindow* parent, const std::vector<URLClassPtr>& url_classes)
    : EditPanel(parent) {
    url_ = new TextCtrl(this);
    verdict_ = new BetterStaticText(this, "", wxST_ELLIPSIZE_END);

    const auto edit = [this](const URLClassPtr& url_class) {
        return EditInDialog<EditURLClassPanel>(this, "edit url class", *url_class);
    };
    url_classes_ = new DefinitionList<URLClass>(this,
                                                {
                                                    .layout = list_layout::url_classes,
                                                    .get_row = GetURLClassRow,
                                                    .new_name = "new url class",
                                                    .edit = edit,
                                                    .regenerate_key = &URLClass::RegenerateMatchKey,
                                                    .get_defaults = GetDefaultURLClasses,
                                                },
                                                url_classes);

    const auto check = [this] { verdict_->SetText(CheckURL(Trim(url_->GetText()))); };
    url_->OnChange(check);
    url_classes_->Bind(EVT_LIST_CTRL, [check](wxCommandEvent& event) {
        event.Skip();
        check();
    });
    check();

    SetSizer(Column({
        HelpPageRow(this, "url classes", "url classes", "downloader_url_classes.html"),
        Row({Grow(url_), {verdict_, wxSizerFlags(FLAGS_VCENTER).Proportion(7)}}),
        Grow(url_classes_),
    }));
    SetFocusLater(url_);
}

std::string EditURLClassesPanel::CheckURL(std::string_view url) {
    if (url.empty()) return "<-- Enter a URL here to see which url class it currently matches!";
    try {
        if (auto current = url_classes_->GetValue(); !checker_ || current != checker_classes_) {
            auto checker = std::make_shared<NetworkDomainManager>();
            checker->SetURLClasses(current);
            checker_ = std::move(checker);
            checker_classes_ = std::move(current);
        }
        const URLClassPtr url_class = checker_->GetURLClass(url);
        return url_class ? fmt::format("Matches \"{}\"", url_class->GetName()) : "No match!";
    } catch (const ParseException& error) {
        return error.what();
    }
}

std::vector<URLClassPtr> EditURLClassesPanel::GetValue() {
    std::vector<URLClassPtr> url_classes = url_classes_->GetValue();
    // The domain manager would refuse the whole list for one such imported class, after the dialog has closed.
    for (const URLClassPtr& url_class : url_classes) {
        try {
            url_class->GetDomain();
        } catch (const URLClassException&) {
            throw VetoException(
                fmt::format("The url class \"{}\" has no valid network location!", url_class->GetName()));
        }
    }
    return url_classes;
}

}  // namespace tarvel::client
