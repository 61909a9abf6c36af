#pragma once

#include <set>
#include <string>
#include <vector>

#include "client/core/import_options/NewInboxArchive.h"
#include "client/core/tags/TagFilter.h"
#include "foundation/base/serialisation/Serialisable.h"

namespace tarvel::client {

class TagRules;

// Which tags an importer writes to one tag service. A plain value: whoever edits it replaces it whole.
struct ServiceTagImportOptions
    : public Serialisable<ServiceTagImportOptions, SERIALISABLE_TYPE_SERVICE_TAG_IMPORT_OPTIONS, 3> {
    using Tags = std::set<std::string>;

    bool get_tags = false;  // those that were parsed and pass the filter
    TagFilter get_tags_filter;
    Tags additional_tags;
    NewInboxArchive apply_to;
    bool only_add_existing_tags = false;  // of those that the filter passes: only what some file has there already
    TagFilter only_add_existing_filter;

    Tags GetTags(const ServiceKey& service_key, ImportStatus status, bool in_inbox, const Tags& parsed_tags,
                 const TagRules& rules) const;

    bool HasAdditionalTags() const { return !additional_tags.empty(); }
    bool WorthFetchingTags() const { return get_tags; }
    std::vector<std::string> GetSummaryStatements() const;

    // Takes over the choice of older versions, which listed the wanted namespaces.
    void GetNamespaces(const std::set<std::string>& namespaces);

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;
    std::pair<int, JsonValue> UpdateSerialisableInfo(int version, JsonValue old_info) override;
};

}  // namespace tarvel::client
