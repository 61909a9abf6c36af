#pragma once

#include <map>
#include <string>
#include <vector>

#include "client/media/lists/Media.h"
#include "foundation/base/model/ContentUpdate.h"

namespace tarvel::client {

// The known URLs of some files as a dialog edits them, and the updates that store the result. The files themselves are
// not changed.
class KnownURLsEditor {
public:
    explicit KnownURLsEditor(const std::vector<MediaPtr>& media);

    size_t GetNumFiles() const { return files_.size(); }
    std::vector<std::string> GetURLs() const;            // sorted
    std::string GetLabel(const std::string& url) const;  // with its number of files, if there are several

    void AddURL(const std::string& url);  // to the files that lack it
    void RemoveURL(const std::string& url);

    const std::vector<ContentUpdate>& GetContentUpdates() const { return updates_; }

private:
    Hashes files_;
    std::map<std::string, Hashes> urls_to_files_;
    std::vector<ContentUpdate> updates_;
};

}  // namespace tarvel::client
