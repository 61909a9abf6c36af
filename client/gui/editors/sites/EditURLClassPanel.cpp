#include "client/gui/editors/sites/EditURLClassPanel.h"

#include <fmt/format.h>

#include "client/gui/editors/parsers/EditorHelpers.h"
#include "client/gui/editors/strings/EditStringMatchPanel.h"
#include "client/gui/editors/strings/StringButtons.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/lists/BetterListCtrlPanel.h"
#include "client/gui/widgets/questions/Questions.h"

namespace tarvel::client {

EditURLClassPanel::EditURLClassPanel(wxWindow* parent, const URLClass& url_class)
    : EditPanel(parent), key_(url_class.url_class_key), initial_parameters_(ToPointers(url_class.parameters)) {
    wxSizer* settings = MakeSettings(url_class);
    wxWindow* path_box = MakePathBox(url_class);
    wxWindow* parameters_box = MakeParametersBox();
    wxWindow* gallery_box = MakeGalleryBox(url_class);
    wxSizer* example = MakeExample(url_class);
    SetSizer(Column({
        Grow(Row(
            {Grow(Column({settings, Stretch(), gallery_box})), Grow(Column({Grow(path_box), Grow(parameters_box)}))})),
        verdict_,
        example,
    }));

    const auto update = [this] { UpdateControls(); };
    url_type_->OnChange([this] { EventURLTypeChanged(); });
    scheme_->OnChange(update);
    netloc_->OnChange(update);
    match_subdomains_->OnChange(update);
    keep_subdomains_->OnChange(update);
    multiple_files_->OnChange(update);
    associate_->OnChange([this] { EventAssociationChanged(); });
    path_components_->OnChange(update);
    parameters_->Bind(EVT_LIST_CTRL, [update](wxCommandEvent& event) {
        event.Skip();
        update();
    });
    gallery_index_->OnChange(update);
    gallery_delta_->OnChange(update);
    example_url_->OnChange(update);
    api_converter_->OnChange(update);

    UpdateControls();
    SetFocusLater(name_);
}

// ---- the controls

wxSizer* EditURLClassPanel::MakeSettings(const URLClass& url_class) {
    name_ = new TextCtrl(this, url_class.GetName());
    SetMinSizeInCharacters(name_, 28);
    url_type_ = new BetterChoice<URLType>(this);
    for (const URLType type : {URL_TYPE_POST, URL_TYPE_GALLERY, URL_TYPE_WATCHABLE, URL_TYPE_FILE})
        url_type_->Append(url_type_string_lookup[type], type);
    url_type_->SetValue(url_class.url_type);
    scheme_ = new BetterChoice<std::string>(this);
    for (const char* scheme : {"http", "https"}) scheme_->Append(scheme, scheme);
    scheme_->SetValue(url_class.preferred_scheme);
    netloc_ = new TextCtrl(this, url_class.netloc);

    match_subdomains_ = WithToolTip(new CheckBox(this, url_class.match_subdomains),
                                    "Also match every subdomain of the network location, such as img3.example.com for "
                                    "example.com. A \"www\" subdomain always matches.");
    keep_subdomains_ = WithToolTip(new CheckBox(this, url_class.keep_matched_subdomains),
                                   "Keep the matched subdomain when a URL is normalised. This is useful for sites "
                                   "whose files are on numbered servers.");
    multiple_files_ = WithToolTip(new CheckBox(this, url_class.can_produce_multiple_files),
                                  "If a post may hold several files, the client does not use its URL to predict "
                                  "\"already in db\" or \"previously deleted\".");
    associate_ = WithToolTip(new CheckBox(this, url_class.should_be_associated_with_files),
                             "Remember the URL with the files that it gave, so that the same URL need not be "
                             "downloaded again. This is only right for URLs that will give the same files later.");

    return Column({
        WrapInGrid(this, {{"name: ", name_},
                          {"url type: ", url_type_},
                          {"preferred scheme: ", scheme_},
                          {"network location: ", netloc_}}),
        WrapInGrid(this,
                   {
                       {"match subdomains?: ", match_subdomains_},
                       {"keep matched subdomains?: ", keep_subdomains_},
                       {"can produce multiple files: ", multiple_files_},
                       {"should associate a 'known url' with resulting files: ", associate_},
                   }),
    });
}

wxWindow* EditURLClassPanel::MakePathBox(const URLClass& url_class) {
    auto* box = new StaticBox(this, "path components");
    const auto edit = [this](const URLClass::Component& component) {
        return EditComponent(component, "edit path component", "path component");
    };
    path_components_ = new QueueListBox<URLClass::Component>(
        box, FitToDisplay({0, 6}).y, DescribeComponent, [edit] { return edit({}); }, edit);
    path_components_->AddDatas(url_class.path_components);
    box->Add(Grow(path_components_));
    return box;
}

wxWindow* EditURLClassPanel::MakeParametersBox() {
    auto* box = new StaticBox(this, "parameters");
    auto* panel = new BetterListCtrlPanel(box);
    parameters_ = panel->MakeList<ParameterPtr>(
        list_layout::url_class_path_components,
        [](const ParameterPtr& parameter) { return ListRow{parameter->first, DescribeComponent(parameter->second)}; });
    parameters_->UseSimpleDelete();
    parameters_->SetData(initial_parameters_);

    panel->AddButton("add", [this] {
        if (const ParameterPtr added = EditParameter(nullptr)) {
            parameters_->AddData(added);
            parameters_->Sort();
        }
    });
    panel->AddEditButton([this] {
        parameters_->EditSelected([this](const ParameterPtr& parameter) { return EditParameter(parameter); });
    });
    panel->AddDeleteButton();
    box->Add(Grow(panel));
    return box;
}

wxWindow* EditURLClassPanel::MakeGalleryBox(const URLClass& url_class) {
    auto* box = new StaticBox(this, "next gallery page");
    // This entry carries the stored values until the type is gallery, when the real choices replace it.
    gallery_index_ = new BetterChoice<GalleryIndex>(box);
    gallery_index_->Append("initialisation", {url_class.gallery_index_type, url_class.gallery_index_identifier});
    gallery_delta_ = WithToolTip(NewSpinCtrlFor(box, 1, 65536, url_class.gallery_index_delta),
                                 "How much the number grows from one page to the next.");
    box->Add(Row({Grow(gallery_index_), gallery_delta_}));
    gallery_box_ = box;
    return box;
}

wxSizer* EditURLClassPanel::MakeExample(const URLClass& url_class) {
    verdict_ = new BetterStaticText(this, "", wxST_ELLIPSIZE_END);
    example_url_ = new TextCtrl(this, url_class.example_url);
    SetMinSizeInCharacters(example_url_, 75);
    normalised_url_ = WithToolTip(
        new TextCtrl(this, "", wxTE_READONLY),
        "One page can have many URLs, so the client compares them in a normal form. Parameters are alphabetised and "
        "parts that are not defined here are removed, but only if the class is associated with files or uses an API "
        "lookup. The scheme always becomes the preferred one.");
    api_converter_ = new StringConverterButton(this, url_class.api_lookup_converter);
    api_url_ = new TextCtrl(this, "", wxTE_READONLY);
    next_page_url_ = new TextCtrl(this, "", wxTE_READONLY);

    return WrapInGrid(this, {
                                {"example url: ", example_url_},
                                {"normalised url: ", normalised_url_},
                                {"optional api url converter: ", api_converter_},
                                {"api url: ", api_url_},
                                {"next gallery page url: ", next_page_url_},
                            });
}

// ---- path components and parameters

std::optional<URLClass::Component> EditURLClassPanel::EditComponent(const URLClass::Component& component,
                                                                    const char* title, const char* kind) {
    const auto match = EditInDialog<EditStringMatchPanel>(this, title, component.match);
    if (!match) return std::nullopt;

    auto default_value = EnterText(this,
                                   fmt::format("Enter optional 'default' value for this {}, which will be filled in if "
                                               "missing. Leave blank for none (recommended).",
                                               kind),
                                   {.default_text = component.default_value.value_or(""), .allow_blank = true});
    if (!default_value) return std::nullopt;
    if (default_value->empty()) {
        default_value.reset();
    } else if (!match->Matches(*default_value)) {
        ShowMessageBox(this, "That default does not match the given rule! Clearing it to none!");
        default_value.reset();
    }
    return URLClass::Component{*match, default_value};
}

EditURLClassPanel::ParameterPtr EditURLClassPanel::EditParameter(const ParameterPtr& parameter) {
    const auto key = EnterText(this, "edit the key", {.default_text = parameter ? parameter->first : "key"});
    if (!key) return nullptr;
    for (const ParameterPtr& other : parameters_->GetData()) {
        if (other != parameter && other->first == *key) {
            ShowMessageBox(this, "That key already exists!");
            return nullptr;
        }
    }
    const auto component =
        EditComponent(parameter ? parameter->second : URLClass::Component(), "edit value", "parameter");
    return component ? std::make_shared<const Parameter>(*key, *component) : nullptr;
}

// ---- reading and refreshing

URLClass EditURLClassPanel::ReadControls() const {
    const GalleryIndex gallery_index = gallery_index_->GetValue();

    URLClass url_class(name_->GetText());
    url_class.url_class_key = key_;
    url_class.url_type = url_type_->GetValue();
    url_class.preferred_scheme = scheme_->GetValue();
    url_class.netloc = netloc_->GetText();
    url_class.match_subdomains = match_subdomains_->GetValue();
    url_class.keep_matched_subdomains = keep_subdomains_->GetValue();
    url_class.path_components = path_components_->GetValue();
    url_class.parameters = ToValues(KeepOrderIfUnchanged(initial_parameters_, parameters_->GetData()));
    url_class.api_lookup_converter = api_converter_->GetValue();
    url_class.can_produce_multiple_files = multiple_files_->GetValue();
    url_class.should_be_associated_with_files = associate_->GetValue();
    url_class.gallery_index_type = gallery_index.type;
    url_class.gallery_index_identifier = gallery_index.identifier;
    url_class.gallery_index_delta = gallery_delta_->GetValue();
    url_class.example_url = example_url_->GetText();
    return url_class;
}

void EditURLClassPanel::UpdateGalleryIndex() {
    const bool is_gallery = url_type_->GetValue() == URL_TYPE_GALLERY;
    gallery_box_->Enable(is_gallery);
    if (!is_gallery) return;

    GalleryIndexChoices choices =
        GetGalleryIndexChoices(path_components_->GetValue(), ToValues(parameters_->GetData()));
    if (choices != gallery_index_choices_) {
        const GalleryIndex previous = gallery_index_->GetValue();
        gallery_index_choices_ = std::move(choices);
        gallery_index_->SetChoices(gallery_index_choices_);
        gallery_index_->SetValue(previous);
        PostSizeChangedEvent(gallery_box_);
    }
    gallery_delta_->Enable(gallery_index_->GetValue().type.has_value());
}

void EditURLClassPanel::UpdateControls() {
    UpdateGalleryIndex();

    URLClass url_class = ReadControls();
    multiple_files_->Enable(url_class.IsPostURL());
    keep_subdomains_->Enable(url_class.ClippingIsAppropriate() && url_class.match_subdomains);
    if (url_class.ClippingIsAppropriate() && !url_class.match_subdomains) {
        keep_subdomains_->SetValue(false);
        url_class.keep_matched_subdomains = false;
    }
    api_converter_->SetExampleString(url_class.example_url);

    const ExampleURLReport report = TestExampleURL(url_class);
    SetTextColour(verdict_, report.matches ? COLOUR_GREEN : COLOUR_RED);
    verdict_->SetText(report.verdict);
    normalised_url_->SetText(report.normalised_url);
    api_url_->SetText(report.api_url);
    next_page_url_->SetText(report.next_gallery_page_url);
}

void EditURLClassPanel::EventURLTypeChanged() {
    const URLType type = url_type_->GetValue();
    associate_->SetValue(type == URL_TYPE_FILE || type == URL_TYPE_POST);
    UpdateControls();
}

void EditURLClassPanel::EventAssociationChanged() {
    UpdateControls();

    const URLType type = url_type_->GetValue();
    const bool usually_associated = type == URL_TYPE_FILE || type == URL_TYPE_POST;
    if (associate_->GetValue() == usually_associated) return;
    ShowMessageBox(
        this, usually_associated
                  ? "Tarvel uses these file associations to make sure not to re-download the same file when it comes "
                    "across the same URL in future. It is only appropriate to not associate a file or post url with a "
                    "file if that url is particularly ephemeral, such as if the URL includes a non-removable random "
                    "key that becomes invalid after a few minutes.\n\n"
                    "If you are not sure what this means, turn this back on."
                  : "Please note that it is only appropriate to associate a Gallery or Watchable URL with a file if "
                    "that URL is non-ephemeral. It is only appropriate if the exact same URL will definitely give the "
                    "same files in six months' time (like a fixed doujin chapter gallery).\n\n"
                    "If you are not sure what this means, turn this back off.");
}

URLClassPtr EditURLClassPanel::GetValue() {
    auto url_class = std::make_shared<const URLClass>(ReadControls());
    if (!TestExampleURL(*url_class).matches)
        throw VetoException("Please enter an example url that matches the given rules!");
    return url_class;
}

}  // namespace tarvel::client
