#pragma once

#include <functional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "client/media/lists/Media.h"

class wxMenu;
class wxWindow;

// The parts that the menus of the thumbnail grid and of the media viewers share. GUI thread only.

namespace tarvel::client {

class GUIContext;

// Takes over the submenu, and destroys it if it has no items. Returns whether it was appended.
bool AppendMenuUnlessEmpty(wxMenu* menu, wxMenu* submenu, std::string_view label);

void AddFileViewingStatsMenu(GUIContext& context, wxMenu* menu, const Media& media);

// One service gives an item of the phrase and its name; several give a submenu of their names; none give nothing.
void AddServiceKeyLabelsToMenu(GUIContext& context, wxMenu* menu, const std::set<ServiceKey>& service_keys,
                               std::string_view phrase);
void AddServiceKeysToMenu(GUIContext& context, wxMenu* menu, const std::set<ServiceKey>& service_keys,
                          std::string_view phrase, std::string_view description,
                          const std::function<void(const ServiceKey&)>& callback);

// The submenu "known urls", if there are any. Pass the selected files only when several entries are selected.
void AddKnownURLsViewCopyMenu(wxWindow* window, GUIContext& context, wxMenu* menu, const MediaResult& focused,
                              const std::vector<MediaResultPtr>& selection = {});

// A submenu with an item for each type of hash. The callback gets "sha256", "md5", "sha1" or "sha512".
void AddHashTypesMenu(wxMenu* menu, std::string_view label, const std::function<void(const std::string&)>& callback);

bool HasRatingServices(GUIContext& context);  // whether menus offer to manage ratings

}  // namespace tarvel::client
