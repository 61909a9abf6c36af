#include "client/gui/widgets/predicates/KnownURLsPanels.h"

#include <fmt/format.h>

#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/gui/widgets/controls/Choices.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/predicates/PredicateRules.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "foundation/base/StableSort.h"

namespace tarvel::client {

PanelPredicateSystemKnownURLs::PanelPredicateSystemKnownURLs(wxWindow* parent)
    : PanelPredicateSystem(parent, PREDICATE_TYPE_SYSTEM_KNOWN_URLS),
      has_(new BetterChoice<bool>(this, {{"has", true}, {"does not have", false}})) {}

void PanelPredicateSystemKnownURLs::SetControl(std::string_view description, wxWindow* control) {
    wxWindow* label = MakeLabel(description);
    SetMinSizeInCharacters(label, 25);
    SetRow("system:known url", {has_, label, Grow(control)}, control);
}

TextCtrl* PanelPredicateSystemKnownURLs::SetTextControl(std::string_view description, std::string_view text) {
    auto* control = new TextCtrl(this, text);
    control->SetMinSize({250, wxDefaultCoord});
    SetControl(description, control);
    return control;
}

bool PanelPredicateSystemKnownURLs::Has() const {
    return has_->GetValue();
}

PanelPredicateSystemKnownURLsExactURL::PanelPredicateSystemKnownURLsExactURL(wxWindow* parent, GUIContext&)
    : PanelPredicateSystemKnownURLs(parent), url_(SetTextControl("exact url:")) {}

PredicateValue PanelPredicateSystemKnownURLsExactURL::GetInfo() const {
    return MakeExactURLTest(Has(), url_->GetText());
}

PanelPredicateSystemKnownURLsDomain::PanelPredicateSystemKnownURLsDomain(wxWindow* parent, GUIContext&)
    : PanelPredicateSystemKnownURLs(parent), domain_(SetTextControl("a url with domain:", "example.com")) {}

PredicateValue PanelPredicateSystemKnownURLsDomain::GetInfo() const {
    return MakeDomainTest(Has(), domain_->GetText());
}

PanelPredicateSystemKnownURLsRegex::PanelPredicateSystemKnownURLsRegex(wxWindow* parent, GUIContext&)
    : PanelPredicateSystemKnownURLs(parent), regex_(SetTextControl("a url that matches this regex:")) {}

PredicateValue PanelPredicateSystemKnownURLsRegex::GetInfo() const {
    return MakeURLRegexTest(Has(), regex_->GetText());
}

PanelPredicateSystemKnownURLsURLClass::PanelPredicateSystemKnownURLsURLClass(wxWindow* parent, GUIContext& context)
    : PanelPredicateSystemKnownURLs(parent) {
    Choices<URLClassPtr> choices;
    for (const URLClassPtr& url_class : context.domain_manager().GetURLClasses()) {
        if (url_class->ShouldAssociateWithFiles()) choices.emplace_back(url_class->GetName(), url_class);
    }
    StableSort(choices, [](const auto& a, const auto& b) { return a.first < b.first; });
    url_class_ = new BetterChoice<URLClassPtr>(this, choices);
    url_class_->AllowNarrow(25);
    SetControl("url matching this class:", url_class_);
}

PredicateValue PanelPredicateSystemKnownURLsURLClass::GetInfo() const {
    const auto url_class = url_class_->FindValue();
    if (!url_class) throw VetoException("You have no url classes that associate their urls with files.");
    return KnownURLsTest{Has(), "url_class", DumpJson((*url_class)->GetSerialisableTuple()),
                         fmt::format("{} {} url", Has() ? "has" : "does not have", (*url_class)->GetName())};
}

}  // namespace tarvel::client
