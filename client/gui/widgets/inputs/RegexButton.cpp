#include "client/gui/widgets/inputs/RegexButton.h"

#include <fmt/format.h>

#include "client/core/options/LegacyOptions.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/inputs/EditRegexFavourites.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "foundation/base/model/Constants.h"

namespace tarvel::client {

namespace {

// Meanings and phrases. An empty entry is a separator.
constexpr std::pair<std::string_view, std::string_view> COMPONENTS[] = {
    {"whitespace character", R"(\s)"},
    {"number character", R"(\d)"},
    {"alphanumeric or underscore character", R"(\w)"},
    {"any character", "."},
    {"backslash character", R"(\\)"},
    {"beginning of line", "^"},
    {"end of line", "$"},
    {"any of these", "[…]"},
    {"anything other than these", "[^…]"},
    {},
    {"0 or more matches, consuming as many as possible", "*"},
    {"1 or more matches, consuming as many as possible", "+"},
    {"0 or 1 matches, preferring 1", "?"},
    {"0 or more matches, consuming as few as possible", "*?"},
    {"1 or more matches, consuming as few as possible", "+?"},
    {"0 or 1 matches, preferring 0", "??"},
    {"exactly m matches", "{m}"},
    {"m to n matches, consuming as many as possible", "{m,n}"},
    {"m to n matches, consuming as few as possible", "{m,n}?"},
    {},
    {"the next characters are: (non-consuming)", "(?=…)"},
    {"the next characters are not: (non-consuming)", "(?!…)"},
    {"the previous characters are: (non-consuming)", "(?<=…)"},
    {"the previous characters are not: (non-consuming)", "(?<!…)"},
    {},
    {"0074 -> 74", R"([1-9]+\d*)"},
    {"filename", PLATFORM_WINDOWS ? R"((?<=\\)[^\\]*?(?=\..*$))" : R"((?<=/)[^/]*?(?=\..*$))"},
};

void AppendCopyItem(wxMenu* menu, std::string_view label, std::string phrase) {
    AppendMenuItem(menu, label, "copy this phrase to the clipboard",
                   [phrase = std::move(phrase)] { ToClipboard(phrase); });
}

}  // namespace

RegexButton::RegexButton(wxWindow* parent) : BetterButton(parent, "regex shortcuts", [this] { ShowMenu(); }) {}

void RegexButton::ShowMenu() {
    wxMenu* menu = CreateMenu();
    AppendMenuLabel(menu, "click on a phrase to copy it to the clipboard")->Enable(false);
    AppendSeparator(menu);

    wxMenu* components = AppendSubmenu(menu, "regex components");
    for (const auto& [meaning, phrase] : COMPONENTS) {
        if (meaning.empty()) {
            AppendSeparator(components);
        } else {
            AppendCopyItem(components, fmt::format("{} - {}", meaning, phrase), std::string(phrase));
        }
    }

    wxMenu* favourites = AppendSubmenu(menu, "favourites");
    AppendMenuItem(favourites, "manage favourites", "manage some custom favourite phrases",
                   [this] { ManageFavourites(); });
    AppendSeparator(favourites);
    const auto options = GUIContext::Current().legacy_options().Load();
    for (const auto& [phrase, description] : options->regex_favourites) AppendCopyItem(favourites, description, phrase);

    ShowPopupMenu(this, menu);
}

void RegexButton::ManageFavourites() {
    GUIContext& context = GUIContext::Current();
    const auto favourites = EditInDialog<EditRegexFavourites>(this, "manage regex favourites",
                                                              context.legacy_options().Load()->regex_favourites);
    if (!favourites) return;
    context.legacy_options().Update([&](const auto& old_options) {
        auto options = std::make_shared<LegacyOptions>(*old_options);
        options->regex_favourites = *favourites;
        return options;
    });
    context.SaveOptions();
}

}  // namespace tarvel::client
