#pragma once

#include <set>
#include <string>
#include <utility>
#include <vector>

#include "client/downloader/domains/URLClass.h"
#include "client/media/results/MediaResult.h"

class wxWindow;

// Opening and copying the known URLs of files. GUI thread only.

namespace tarvel::client {

class GUIContext;

// The known URLs of one file as pairs of label and URL, each list sorted by label.
struct LabelledURLs {
    std::vector<std::pair<std::string, std::string>> recognised;  // "name of the URL class: URL"
    std::vector<std::pair<std::string, std::string>> unmatched;
};
LabelledURLs GetLabelledURLs(GUIContext& context, const MediaResult& file);

// Null when no class matches, and for a text that is no URL.
URLClassPtr FindURLClass(GUIContext& context, const std::string& url);

// The URLs of all the files; with a class, only those that it matches.
std::set<std::string> GetMediaURLs(const std::vector<MediaResultPtr>& files, const URLClass* url_class = nullptr);

void CopyURLs(GUIContext& context, const std::set<std::string>& urls);
// Asks when there are several, and opens one each second.
void OpenURLs(wxWindow* parent, GUIContext& context, const std::set<std::string>& urls);
// Opens the file's recognised URL; the user chooses when there are several.
void DoOpenKnownURLFromShortcut(wxWindow* parent, GUIContext& context, const MediaResult& file);

}  // namespace tarvel::client
