#pragma once

#include <map>
#include <set>
#include <string>

#include "client/core/import_options/ServiceTagImportOptions.h"
#include "client/core/tags/TagFilter.h"
#include "foundation/base/model/ContentUpdate.h"
#include "foundation/base/serialisation/Serialisable.h"

namespace tarvel::client {

class KnownServices;
class TagRules;

// Which tags an importer refuses files for, and which it writes to which service. A plain value: whoever edits it
// replaces it whole.
struct TagImportOptions : public Serialisable<TagImportOptions, SERIALISABLE_TYPE_TAG_IMPORT_OPTIONS, 7> {
    using Tags = std::set<std::string>;

    bool fetch_tags_even_if_url_known_and_file_already_in_db = false;
    bool fetch_tags_even_if_hash_known_and_file_already_in_db = false;
    TagFilter tag_blacklist;
    std::map<ServiceKey, ServiceTagImportOptions> services;  // those that are gone are skipped, and not stored
    bool is_default = false;  // stands for whatever the default for the site is when files are imported

    // Throws VetoException naming the blacklisted tags, including tags with a blacklisted sibling.
    void CheckBlacklist(const Tags& tags, const TagRules& rules) const;

    ServiceKeysToContentUpdates GetServiceKeysToContentUpdates(ImportStatus status, bool in_inbox, const Hash& hash,
                                                               const Tags& parsed_tags, const TagRules& rules,
                                                               const KnownServices& known_services) const;

    bool HasAdditionalTags() const;
    bool WorthFetchingTags() const;
    std::string GetSummary(bool show_downloader_options, const KnownServices& known_services) const;

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;
    std::pair<int, JsonValue> UpdateSerialisableInfo(int version, JsonValue old_info) override;
};

}  // namespace tarvel::client
