#include "client/media/search/FileSearchContext.h"

#include "client/core/services/KnownServices.h"

namespace tarvel::client {

namespace {

// Returns the key of a service that is gone, and puts that of another one in its place.
std::optional<ServiceKey> ReplaceIfLost(ServiceKey& key, const KnownServices& services, const ServiceKey& other) {
    if (services.FindKnownService(key)) return std::nullopt;
    return std::exchange(key, other);
}

bool NameLostService(const Predicates& predicates, const KnownServices& services) {
    return std::ranges::any_of(predicates, [&](const Predicate& predicate) {
        if (predicate.GetType() == PREDICATE_TYPE_OR_CONTAINER)
            return NameLostService(predicate.GetORMembers(), services);
        const auto* rating = std::get_if<RatingTest>(&predicate.GetValue());
        const auto* file_service = std::get_if<FileServiceTest>(&predicate.GetValue());
        if (!rating && !file_service) return false;
        return !services.FindKnownService(rating ? rating->service_key : file_service->service_key);
    });
}

}  // namespace

FileSearchContext::FileSearchContext(ServiceKey file_service_key, ServiceKey tag_service_key, Predicates predicates)
    : file_service_key_(std::move(file_service_key)), tag_service_key_(std::move(tag_service_key)) {
    SetPredicates(std::move(predicates));
}

bool FileSearchContext::IsJustSystemEverything() const {
    return predicates_.size() == 1 && system_predicates_.everything;
}

bool FileSearchContext::HasLostService() const {
    const auto services = GetServicesOfStoredObjects();
    return lost_file_service_key_ || lost_tag_service_key_ || (services && NameLostService(predicates_, *services));
}

void FileSearchContext::SetFileServiceKey(ServiceKey key) {
    file_service_key_ = std::move(key);
    lost_file_service_key_.reset();
}

void FileSearchContext::SetTagServiceKey(ServiceKey key) {
    tag_service_key_ = std::move(key);
    lost_tag_service_key_.reset();
}

void FileSearchContext::SetPredicates(Predicates predicates) {
    predicates_ = std::move(predicates);
    system_predicates_ = FileSystemPredicates(predicates_);
    or_predicates_.clear();
    for (auto* texts : {&tags_to_include_, &tags_to_exclude_, &namespaces_to_include_, &namespaces_to_exclude_,
                        &wildcards_to_include_, &wildcards_to_exclude_}) {
        texts->clear();
    }
    for (const Predicate& predicate : predicates_) {
        auto add = [&predicate](std::vector<std::string>& included, std::vector<std::string>& excluded) {
            (predicate.IsInclusive() ? included : excluded).push_back(predicate.GetValue<std::string>());
        };
        switch (predicate.GetType()) {
            case PREDICATE_TYPE_TAG:
                add(tags_to_include_, tags_to_exclude_);
                break;
            case PREDICATE_TYPE_NAMESPACE:
                add(namespaces_to_include_, namespaces_to_exclude_);
                break;
            case PREDICATE_TYPE_WILDCARD:
                add(wildcards_to_include_, wildcards_to_exclude_);
                break;
            case PREDICATE_TYPE_OR_CONTAINER:
                or_predicates_.push_back(predicate.GetORMembers());
                break;
            default:
                break;
        }
    }
}

JsonValue FileSearchContext::GetSerialisableInfo() const {
    JsonList predicates;
    for (const Predicate& predicate : predicates_) predicates.push_back(predicate.GetSerialisableTuple());
    return ToJsonList(lost_file_service_key_.value_or(file_service_key_),
                      lost_tag_service_key_.value_or(tag_service_key_), search_type_, include_current_tags_,
                      include_pending_tags_, JsonValue(predicates), search_complete_);
}

void FileSearchContext::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    std::vector<std::shared_ptr<Predicate>> stored;
    ReadJsonList(info, file_service_key_, tag_service_key_, search_type_, include_current_tags_, include_pending_tags_,
                 stored, search_complete_);
    lost_file_service_key_.reset();
    lost_tag_service_key_.reset();
    // A service that no longer exists is replaced by the one that includes all others.
    if (const auto services = GetServicesOfStoredObjects()) {
        lost_file_service_key_ = ReplaceIfLost(file_service_key_, *services, COMBINED_LOCAL_FILE_SERVICE_KEY);
        lost_tag_service_key_ = ReplaceIfLost(tag_service_key_, *services, COMBINED_TAG_SERVICE_KEY);
    }
    Predicates predicates;
    for (const auto& predicate : stored) predicates.push_back(*predicate);
    SetPredicates(std::move(predicates));
}

std::pair<int, JsonValue> FileSearchContext::UpdateSerialisableInfo(int version, JsonValue old_info) {
    JsonList info = AsList(old_info);
    if (version == 1) {
        if (info.size() < 2) throw SerialisationException("A stored search lacks its services!");
        info.insert(info.begin() + 2, JsonValue(0));
        return {2, info};
    }
    if (info.size() < 4) throw SerialisationException("A stored search lacks its settings!");
    info[2] = 0;
    info[3] = true;
    return {3, info};
}

}  // namespace tarvel::client
