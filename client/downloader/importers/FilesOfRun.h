#pragma once

#include <map>
#include <set>
#include <string>
#include <unordered_set>
#include <vector>

#include "foundation/base/Bytes.h"
#include "foundation/base/Mutex.h"

namespace tarvel::client {

// The files that one run of an import folder or a subscription has brought. They are published under its label when the
// object is destroyed. Thread-safe.
class FilesOfRun {
public:
    FilesOfRun(std::string label, bool to_popup_button, bool to_page);
    ~FilesOfRun();
    FilesOfRun(const FilesOfRun&) = delete;
    FilesOfRun& operator=(const FilesOfRun&) = delete;

    bool Add(const Hash& hash);  // returns false if it is there already
    std::vector<Hash> Get() const;

    // Those of all runs that are yet to be published to a page, by its name. When the client ends, its window is closed
    // before the runs end.
    static std::map<std::string, std::vector<Hash>> GetAllForPages();

private:
    static Mutex lock_;
    static std::set<const FilesOfRun*> for_pages_ GUARDED_BY(lock_);

    const std::string label_;
    const bool to_popup_button_;
    const bool to_page_;
    std::vector<Hash> hashes_ GUARDED_BY(lock_);
    std::unordered_set<Hash> known_ GUARDED_BY(lock_);
};

}  // namespace tarvel::client
