#pragma once

#include <map>
#include <tuple>

#include "client/gui/widgets/tags/ListBoxTags.h"

namespace tarvel::client {

// The namespace colours of the options dialog, each row in its own colour. The default colour (no namespace) and that
// of unnamespaced tags (the empty one) cannot be deleted.
class ListBoxTagsColourOptions : public ListBoxTags {
public:
    using NamespaceColours = std::map<std::optional<std::string>, std::tuple<int, int, int>>;

    ListBoxTagsColourOptions(wxWindow* parent, GUIContext& context, NamespaceColours initial_namespace_colours);

    void SetNamespaceColour(const std::optional<std::string>& tag_namespace, Colour colour);
    const NamespaceColours& GetNamespaceColours() const { return colours_; }
    NamespaceColours GetSelectedNamespaceColours() const;

protected:
    void Activate() override;
    void DeleteActivate() override { Activate(); }
    std::optional<std::string> GetNamespaceFromTerm(const Term& term) const override;
    Colour GetNamespaceColour(const std::optional<std::string>& tag_namespace) const override;
    std::string GetTextFromTerm(const Term& term) const override;

private:
    void ShowColours();

    NamespaceColours colours_;
};

}  // namespace tarvel::client
