#pragma once

#include <optional>
#include <string>
#include <vector>

#include "client/media/search/FileSystemPredicates.h"
#include "client/media/search/Predicate.h"

namespace tarvel::client {

// A whole search: which file and tag service, whether current and pending tags count, and the terms. What is handed to
// the database is a shared_ptr<const FileSearchContext>, never changed again.
class FileSearchContext : public Serialisable<FileSearchContext, SERIALISABLE_TYPE_FILE_SEARCH_CONTEXT, 3> {
public:
    explicit FileSearchContext(ServiceKey file_service_key = COMBINED_FILE_SERVICE_KEY,
                               ServiceKey tag_service_key = COMBINED_TAG_SERVICE_KEY, Predicates predicates = {});

    const ServiceKey& GetFileServiceKey() const { return file_service_key_; }
    const ServiceKey& GetTagServiceKey() const { return tag_service_key_; }
    const Predicates& GetPredicates() const { return predicates_; }
    bool IncludeCurrentTags() const { return include_current_tags_; }
    bool IncludePendingTags() const { return include_pending_tags_; }
    bool IsComplete() const { return search_complete_; }
    bool HasNoPredicates() const { return predicates_.empty(); }
    bool IsJustSystemEverything() const;
    // Whether a service is gone that the stored search names, as its domain or in a term. It then finds other files
    // than the user chose.
    bool HasLostService() const;

    void SetFileServiceKey(ServiceKey key);
    void SetTagServiceKey(ServiceKey key);
    void SetIncludeCurrentTags(bool include) { include_current_tags_ = include; }
    void SetIncludePendingTags(bool include) { include_pending_tags_ = include; }
    void SetPredicates(Predicates predicates);
    void SetComplete() { search_complete_ = true; }

    // ---- the terms by kind, in their order

    const FileSystemPredicates& GetSystemPredicates() const { return system_predicates_; }
    const std::vector<std::string>& GetTagsToInclude() const { return tags_to_include_; }
    const std::vector<std::string>& GetTagsToExclude() const { return tags_to_exclude_; }
    const std::vector<std::string>& GetNamespacesToInclude() const { return namespaces_to_include_; }
    const std::vector<std::string>& GetNamespacesToExclude() const { return namespaces_to_exclude_; }
    const std::vector<std::string>& GetWildcardsToInclude() const { return wildcards_to_include_; }
    const std::vector<std::string>& GetWildcardsToExclude() const { return wildcards_to_exclude_; }
    const std::vector<Predicates>& GetORPredicates() const { return or_predicates_; }

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;
    std::pair<int, JsonValue> UpdateSerialisableInfo(int version, JsonValue old_info) override;

private:
    ServiceKey file_service_key_;
    ServiceKey tag_service_key_;
    // Stored again, though others are used in their place.
    std::optional<ServiceKey> lost_file_service_key_, lost_tag_service_key_;
    int search_type_ = 0;  // AND; stored for older programs
    bool include_current_tags_ = true;
    bool include_pending_tags_ = true;
    Predicates predicates_;
    bool search_complete_ = false;

    FileSystemPredicates system_predicates_;
    std::vector<std::string> tags_to_include_, tags_to_exclude_;
    std::vector<std::string> namespaces_to_include_, namespaces_to_exclude_;
    std::vector<std::string> wildcards_to_include_, wildcards_to_exclude_;
    std::vector<Predicates> or_predicates_;
};

}  // namespace tarvel::client
