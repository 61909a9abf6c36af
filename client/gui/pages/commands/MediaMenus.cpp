#include "client/gui/pages/commands/MediaMenus.h"

#include <random>

#include <fmt/format.h>
#include <wx/menu.h>

#include "client/core/options/ClientOptions.h"
#include "client/core/services/ServicesManager.h"
#include "client/gui/pages/commands/URLCommands.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "client/gui/widgets/windows/Menus.h"
#include "foundation/base/text/HumanTexts.h"

namespace tarvel::client {

namespace {

constexpr size_t MAX_SAMPLED_FILES = 256;

using AddServiceItem = std::function<void(wxMenu*, const std::string& label, const ServiceKey&)>;

void AddServiceItems(GUIContext& context, wxMenu* menu, const std::set<ServiceKey>& service_keys,
                     std::string_view phrase, const AddServiceItem& add) {
    if (service_keys.size() > 1) menu = AppendSubmenu(menu, fmt::format("{}…", phrase));
    for (const ServicePtr& service : context.services().GetServices({}, false)) {
        if (!service_keys.contains(service->GetServiceKey())) continue;
        const std::string name = service->GetName();
        add(menu, service_keys.size() > 1 ? name : fmt::format("{} {}", phrase, name), service->GetServiceKey());
    }
}

// The URL classes that a sample of the files has URLs of.
struct SelectionURLs {
    std::map<std::pair<std::string, Bytes>, URLClassPtr> classes;  // by name and key
    bool mixed_or_unmatched = false;
};

SelectionURLs SampleURLs(GUIContext& context, const std::vector<MediaResultPtr>& files) {
    std::vector<MediaResultPtr> sample;
    std::sample(files.begin(), files.end(), std::back_inserter(sample), MAX_SAMPLED_FILES,
                std::mt19937(std::random_device()()));
    SelectionURLs result;
    for (const std::string& url : GetMediaURLs(sample)) {
        if (const URLClassPtr url_class = FindURLClass(context, url)) {
            result.classes[{url_class->GetName(), url_class->url_class_key}] = url_class;
        } else {
            result.mixed_or_unmatched = true;
        }
    }
    if (result.classes.size() > 1) result.mixed_or_unmatched = true;
    return result;
}

}  // namespace

bool AppendMenuUnlessEmpty(wxMenu* menu, wxMenu* submenu, std::string_view label) {
    if (submenu->GetMenuItemCount() == 0) {
        DestroyMenu(submenu);
        return false;
    }
    AppendMenu(menu, submenu, label);
    return true;
}

void AddFileViewingStatsMenu(GUIContext& context, wxMenu* menu, const Media& media) {
    const FileViewingStats::Ptr stats = media.GetFileViewingStats();
    switch (context.options().GetInteger("file_viewing_stats_menu_display")) {
        case FILE_VIEWING_STATS_MENU_DISPLAY_MEDIA_AND_PREVIEW_SUMMED:
            AppendMenuLabel(menu, stats->GetPrettyCombinedLine());
            break;
        case FILE_VIEWING_STATS_MENU_DISPLAY_MEDIA_ONLY:
            AppendMenuLabel(menu, stats->GetPrettyMediaLine());
            break;
        case FILE_VIEWING_STATS_MENU_DISPLAY_MEDIA_AND_PREVIEW_IN_SUBMENU:
            AppendMenuLabel(AppendSubmenu(menu, stats->GetPrettyMediaLine()), stats->GetPrettyPreviewLine());
            break;
        case FILE_VIEWING_STATS_MENU_DISPLAY_MEDIA_AND_PREVIEW_STACKED:
            AppendMenuLabel(menu, stats->GetPrettyMediaLine());
            AppendMenuLabel(menu, stats->GetPrettyPreviewLine());
            break;
        default:
            break;
    }
}

void AddServiceKeyLabelsToMenu(GUIContext& context, wxMenu* menu, const std::set<ServiceKey>& service_keys,
                               std::string_view phrase) {
    AddServiceItems(
        context, menu, service_keys, phrase,
        [](wxMenu* target, const std::string& label, const ServiceKey&) { AppendMenuLabel(target, label); });
}

void AddServiceKeysToMenu(GUIContext& context, wxMenu* menu, const std::set<ServiceKey>& service_keys,
                          std::string_view phrase, std::string_view description,
                          const std::function<void(const ServiceKey&)>& callback) {
    AddServiceItems(context, menu, service_keys, phrase,
                    [&](wxMenu* target, const std::string& label, const ServiceKey& key) {
                        AppendMenuItem(target, label, description, [callback, key] { callback(key); });
                    });
}

void AddKnownURLsViewCopyMenu(wxWindow* window, GUIContext& context, wxMenu* menu, const MediaResult& focused,
                              const std::vector<MediaResultPtr>& selection) {
    const auto [recognised, unmatched] = GetLabelledURLs(context, focused);
    const SelectionURLs sampled = SampleURLs(context, selection);
    const bool selection_has_urls = !sampled.classes.empty() || sampled.mixed_or_unmatched;
    if (recognised.empty() && unmatched.empty() && !selection_has_urls) return;

    wxMenu* urls_menu = AppendSubmenu(menu, "known urls");
    wxMenu* open_menu = AppendSubmenu(urls_menu, "open");
    wxMenu* copy_menu = AppendSubmenu(urls_menu, "copy");
    using URLs = std::set<std::string>;
    auto add = [&](std::string_view open_label, std::string_view copy_label, const std::function<URLs()>& get_urls) {
        AppendMenuItem(open_menu, open_label, "Open in your web browser.",
                       [window, &context, get_urls] { OpenURLs(window, context, get_urls()); });
        AppendMenuItem(copy_menu, copy_label, "Copy to the clipboard.",
                       [&context, get_urls] { CopyURLs(context, get_urls()); });
    };
    auto separate = [&] {
        AppendSeparator(open_menu);
        AppendSeparator(copy_menu);
    };

    URLs own;
    // Adds an item for each URL to both menus, and returns all URLs that were added so far.
    auto add_each = [&](const auto& labelled) {
        for (const auto& [label, url] : labelled) {
            add(label, label, [only = url] { return URLs{only}; });
            own.insert(url);
        }
        return own;
    };
    auto add_group = [&](const URLs& urls, std::string_view kind) {
        const std::string what = fmt::format("this file's {} {}", ToHumanInt(std::ssize(urls)), kind);
        add(fmt::format("open {} in your web browser", what), fmt::format("copy {} to your clipboard", what),
            [urls] { return urls; });
    };
    const URLs own_recognised = add_each(recognised);
    add_each(unmatched);
    if (own.size() > 1) separate();
    if (own_recognised.size() > 1) add_group(own_recognised, "recognised urls");
    if (!unmatched.empty() && own.size() > 1) add_group(own, "urls");

    if (!selection_has_urls) return;
    separate();
    const auto files = std::make_shared<const std::vector<MediaResultPtr>>(selection);
    for (const auto& [name_and_key, url_class] : sampled.classes) {
        add(fmt::format("open files' {} urls in your web browser", name_and_key.first),
            fmt::format("copy files' {} urls", name_and_key.first),
            [files, only = url_class] { return GetMediaURLs(*files, only.get()); });
    }
    if (sampled.mixed_or_unmatched)
        add("open all files' urls", "copy all files' urls", [files] { return GetMediaURLs(*files); });
}

void AddHashTypesMenu(wxMenu* menu, std::string_view label, const std::function<void(const std::string&)>& callback) {
    wxMenu* types = AppendSubmenu(menu, label);
    for (const std::string type : {"sha256", "md5", "sha1", "sha512"}) {
        AppendMenuItem(types, type == "sha256" ? "sha256 (tarvel default)" : type, "Copy in hexadecimal digits.",
                       [callback, type] { callback(type); });
    }
}

bool HasRatingServices(GUIContext& context) {
    return !context.services().GetKnownServices({LOCAL_RATING_LIKE, LOCAL_RATING_NUMERICAL}).empty();
}

}  // namespace tarvel::client
