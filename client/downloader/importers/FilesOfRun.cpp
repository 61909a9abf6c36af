#include "client/downloader/importers/FilesOfRun.h"

#include <algorithm>
#include <iterator>

#include "client/downloader/seeds/Importing.h"

namespace tarvel::client {

Mutex FilesOfRun::lock_;
std::set<const FilesOfRun*> FilesOfRun::for_pages_;

FilesOfRun::FilesOfRun(std::string label, bool to_popup_button, bool to_page)
    : label_(std::move(label)), to_popup_button_(to_popup_button), to_page_(to_page) {
    Lock lock(lock_);
    if (to_page_) for_pages_.insert(this);
}

FilesOfRun::~FilesOfRun() {
    const std::vector<Hash> hashes = Get();
    if (!hashes.empty()) PublishPresentationHashes(label_, hashes, to_popup_button_, to_page_);
    Lock lock(lock_);
    for_pages_.erase(this);
}

bool FilesOfRun::Add(const Hash& hash) {
    Lock lock(lock_);
    if (!known_.insert(hash).second) return false;
    hashes_.push_back(hash);
    return true;
}

std::vector<Hash> FilesOfRun::Get() const {
    Lock lock(lock_);
    return hashes_;
}

std::map<std::string, std::vector<Hash>> FilesOfRun::GetAllForPages() {
    std::map<std::string, std::vector<Hash>> files;
    Lock lock(lock_);
    for (const FilesOfRun* run : for_pages_) std::ranges::copy(run->hashes_, std::back_inserter(files[run->label_]));
    std::erase_if(files, [](const auto& page) { return page.second.empty(); });
    return files;
}

}  // namespace tarvel::client
