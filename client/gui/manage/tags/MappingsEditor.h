#pragma once

#include <optional>
#include <set>
#include <string>
#include <vector>

#include "client/core/services/KnownServices.h"
#include "client/media/lists/Media.h"
#include "foundation/base/model/ContentUpdate.h"

namespace tarvel::client {

class TagParentsManager;
class TagSiblingsManager;

// The files of the media, each with a record of its own, so that a dialog can edit them before anything is saved.
std::vector<MediaPtr> DuplicateFiles(const std::vector<MediaPtr>& media);

enum class TagEntryMode { ADD_OR_REMOVE, ONLY_ADD, ONLY_REMOVE };

// One thing that entering some tags may mean. It names its files, so it stays valid while the viewer moves on.
struct TagEntryChoice {
    ContentUpdateAction action;
    std::vector<MappingRow> rows;  // sorted by tag; each has at least one file

    std::string GetLabel() const;
    std::string GetToolTip() const;
    std::string GetReasonQuestion() const;  // for a petition
};

// The changes that put siblings in the place of tags and add missing parents.
struct TagReplacement {
    std::vector<ContentUpdate> updates;  // removals first; empty if nothing needs replacing
    std::string summary;
};

// Appends what one action of the user changed. Where that takes back a part of the earlier groups, both are dropped: a
// tag that was entered and removed again leaves no trace. So no mapping is changed twice, except that its petition may
// be rescinded and made anew. No group is left empty.
void AppendChanges(std::vector<std::vector<ContentUpdate>>& groups, std::vector<ContentUpdate> group);

// The rules of "manage tags" for some files on one tag service, without windows. GUI thread only.
class MappingsEditor {
public:
    using Tags = std::set<std::string>;

    struct EntryOptions {
        bool replace_siblings = true;
        bool add_parents = true;
        std::optional<std::string> reason = {};
    };
    struct Entry {
        std::vector<ContentUpdate> updates;  // empty if all files have the siblings of the tags already
        std::vector<std::string> recent_tags;
    };

    MappingsEditor(KnownService service, const TagSiblingsManager& siblings, const TagParentsManager& parents);

    const KnownService& GetService() const { return service_; }
    bool IsLocal() const { return service_.type == LOCAL_TAG; }

    void SetFiles(std::vector<MediaPtr> files);  // from DuplicateFiles: Apply changes their records
    const std::vector<MediaPtr>& GetFiles() const { return files_; }
    Tags GetCurrentAndPendingTags() const;  // of any file

    // Cleans the tags, and returns the actions that would change a file, in the order in which they are offered.
    std::vector<TagEntryChoice> GetChoices(const Tags& tags, TagEntryMode mode) const;
    Entry MakeEntry(const TagEntryChoice& choice, const EntryOptions& options) const;
    std::vector<TagText> GetParents(const std::string& tag) const;  // those that MakeEntry adds
    // Uses only the siblings and parents of `rules_service_key`, which may be "all known tags".
    TagReplacement MakeReplacement(const ServiceKey& rules_service_key) const;

    // Changes the files as the updates of this service say. Returns whether any of them names one of the files.
    bool Apply(const std::vector<ContentUpdate>& updates);

private:
    const KnownService service_;
    const TagSiblingsManager& siblings_;
    const TagParentsManager& parents_;
    std::vector<MediaPtr> files_;
    std::vector<MediaResultPtr> records_;  // sorted by hash
};

std::string GetRemoveTagsQuestion(const std::vector<std::string>& tags);

}  // namespace tarvel::client
