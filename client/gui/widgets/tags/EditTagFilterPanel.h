#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "client/gui/widgets/tags/TagFilterRules.h"
#include "client/gui/widgets/windows/Panels.h"
#include "client/gui/widgets/windows/WindowTasks.h"

namespace tarvel::client {

class BetterButton;
class BetterStaticText;
class ListBoxTagsCensorship;
class TextAndPasteCtrl;
class TextCtrl;

// Edits a TagFilter, which it shows three ways: as a whitelist, as a blacklist, and as its raw rules. Each page changes
// the same TagFilterRules, and all are redrawn from them.
class EditTagFilterPanel : public EditPanel<TagFilter> {
public:
    // `namespaces` are offered as tick boxes.
    EditTagFilterPanel(wxWindow* parent, GUIContext& context, const TagFilter& filter, bool prefer_blacklist,
                       const std::vector<std::string>& namespaces, std::string_view message = {});

    TagFilter GetValue() override { return rules_.ToFilter(); }

private:
    class SimplePage;
    using Slices = TagFilterRules::Slices;
    using Toggle = std::optional<std::string> (TagFilterRules::*)(const std::string&);

    struct AdvancedBox {
        ListBoxTagsCensorship* list = nullptr;
        TextAndPasteCtrl* input = nullptr;
        BetterButton* add_button = nullptr;
    };

    wxWindow* MakeAdvancedPage(wxWindow* parent);
    wxWindow* MakeAdvancedBox(wxWindow* parent, std::string_view title, Toggle toggle, AdvancedBox& controls);
    void Apply(Toggle toggle, const Slices& slices);
    void ShowRedundancy(const std::string& message);
    void ShowRules();
    void ShowTestResult();

    GUIContext& context_;
    TagFilterRules rules_;

    SimplePage* whitelist_page_;
    SimplePage* blacklist_page_;
    AdvancedBox blacklist_box_;
    AdvancedBox whitelist_box_;
    BetterStaticText* redundancy_;
    BetterStaticText* summary_;
    BetterStaticText* test_result_;
    TextCtrl* test_input_;

    int num_redundancy_messages_ = 0;
    WindowTasks tasks_{this};
};

}  // namespace tarvel::client
