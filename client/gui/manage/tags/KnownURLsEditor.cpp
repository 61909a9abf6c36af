#include "client/gui/manage/tags/KnownURLsEditor.h"

#include <algorithm>

#include <fmt/format.h>

#include "foundation/base/text/HumanTexts.h"

namespace tarvel::client {

KnownURLsEditor::KnownURLsEditor(const std::vector<MediaPtr>& media) {
    for (const MediaSingletonPtr& file : FlattenMedia(media)) {
        files_.insert(file->GetHash());
        const LocationsManager::Ptr locations = file->GetLocationsManager();
        for (const std::string& url : locations->urls) urls_to_files_[url].insert(file->GetHash());
    }
}

std::vector<std::string> KnownURLsEditor::GetURLs() const {
    std::vector<std::string> urls;
    for (const auto& [url, files] : urls_to_files_) urls.push_back(url);
    return urls;
}

std::string KnownURLsEditor::GetLabel(const std::string& url) const {
    return files_.size() == 1 ? url : fmt::format("{} ({})", url, ToHumanInt(std::ssize(urls_to_files_.at(url))));
}

void KnownURLsEditor::AddURL(const std::string& url) {
    Hashes lacking;
    Hashes& having = urls_to_files_[url];
    std::ranges::set_difference(files_, having, std::inserter(lacking, lacking.end()));
    having = files_;
    if (!lacking.empty())
        updates_.emplace_back(CONTENT_TYPE_URLS, CONTENT_UPDATE_ADD, URLsRow{{url}, std::move(lacking)});
}

void KnownURLsEditor::RemoveURL(const std::string& url) {
    if (auto entry = urls_to_files_.extract(url))
        updates_.emplace_back(CONTENT_TYPE_URLS, CONTENT_UPDATE_DELETE, URLsRow{{url}, std::move(entry.mapped())});
}

}  // namespace tarvel::client
