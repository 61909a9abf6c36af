#include "client/db/search/SystemPredicates.h"

#include <algorithm>

#include "client/media/db_actions/SearchActions.h"

namespace tarvel::client {

namespace {

// More files than this are not meant to be loaded at once.
constexpr int64_t EVERYTHING_LIMIT = 10000;

void Add(Predicates& predicates, std::initializer_list<PredicateType> types) {
    for (PredicateType type : types) predicates.emplace_back(type);
}

void AddWithCount(Predicates& predicates, PredicateType type, int64_t count) {
    predicates.emplace_back(type, PredicateValue(), true, PredicateCount{count, {}});
}

// Everything, inbox and archive come first; the rest by its text.
std::pair<int, std::string> GetSortKey(const Predicate& predicate) {
    static constexpr std::array first = {PREDICATE_TYPE_SYSTEM_EVERYTHING, PREDICATE_TYPE_SYSTEM_INBOX,
                                         PREDICATE_TYPE_SYSTEM_ARCHIVE};
    auto place = std::ranges::find(first, predicate.GetType());
    return {static_cast<int>(place - first.begin()), predicate.ToString()};
}

}  // namespace

void SystemPredicates::ServeActions(ActionHandlers& actions) {
    actions.ServeWriting(action::file_system_predicates, &SystemPredicates::Get,
                         this);  // keeps counts that it had to make
}

void SystemPredicates::AddEverything(Predicates& predicates, int64_t num_files) {
    if (num_files <= EVERYTHING_LIMIT || client_.GetOptions().GetBoolean("always_show_system_everything")) {
        AddWithCount(predicates, PREDICATE_TYPE_SYSTEM_EVERYTHING, num_files);
    }
}

Predicates SystemPredicates::Get(const ServiceKey& service_key) {
    ServiceId service_id = services_.GetServiceId(service_key);
    ServiceType service_type = services_.GetServiceType(service_id);
    Predicates predicates;
    if (service_type == COMBINED_FILE || service_type == COMBINED_TAG) {
        Add(predicates,
            {PREDICATE_TYPE_SYSTEM_EVERYTHING, PREDICATE_TYPE_SYSTEM_UNTAGGED, PREDICATE_TYPE_SYSTEM_NUM_TAGS,
             PREDICATE_TYPE_SYSTEM_LIMIT, PREDICATE_TYPE_SYSTEM_KNOWN_URLS, PREDICATE_TYPE_SYSTEM_HASH,
             PREDICATE_TYPE_SYSTEM_FILE_SERVICE, PREDICATE_TYPE_SYSTEM_FILE_RELATIONSHIPS});
    } else if (Contains(TAG_SERVICES, service_type)) {
        AddEverything(predicates, counters_.Get(service_id, {SERVICE_INFO_NUM_FILES})[SERVICE_INFO_NUM_FILES]);
        Add(predicates, {PREDICATE_TYPE_SYSTEM_NUM_TAGS, PREDICATE_TYPE_SYSTEM_LIMIT, PREDICATE_TYPE_SYSTEM_KNOWN_URLS,
                         PREDICATE_TYPE_SYSTEM_HASH, PREDICATE_TYPE_SYSTEM_FILE_SERVICE,
                         PREDICATE_TYPE_SYSTEM_TAG_AS_NUMBER, PREDICATE_TYPE_SYSTEM_FILE_RELATIONSHIPS});
    } else if (Contains(FILE_SERVICES, service_type)) {
        predicates = GetForFileService(service_id);
    } else {
        return {};
    }
    if (service_type != COMBINED_FILE && service_type != COMBINED_TAG &&
        !services_.GetServiceIds(RATINGS_SERVICES).empty()) {
        Add(predicates, {PREDICATE_TYPE_SYSTEM_RATING});
    }
    std::ranges::sort(predicates, {}, GetSortKey);
    return predicates;
}

Predicates SystemPredicates::GetForFileService(ServiceId service_id) {
    Predicates predicates;
    auto counts = counters_.Get(service_id, {SERVICE_INFO_NUM_VIEWABLE_FILES, SERVICE_INFO_NUM_INBOX});
    int64_t num_files = counts[SERVICE_INFO_NUM_VIEWABLE_FILES];
    int64_t num_inbox = counts[SERVICE_INFO_NUM_INBOX];
    int64_t num_archive = num_files - num_inbox;
    AddEverything(predicates, num_files);
    if (services_.GetServiceType(service_id) == FILE_REPOSITORY) {
        int64_t num_local = *db_.QueryOne<int64_t>(
            "SELECT count(*) FROM current_files AS remote CROSS JOIN current_files AS local USING (hash_id) WHERE "
            "remote.service_id = ? AND local.service_id = ?;",
            service_id, services_.GetServiceId(COMBINED_LOCAL_FILE_SERVICE_KEY));
        num_archive = num_local - num_inbox;
        AddWithCount(predicates, PREDICATE_TYPE_SYSTEM_LOCAL, num_local);
        AddWithCount(predicates, PREDICATE_TYPE_SYSTEM_NOT_LOCAL, num_files - num_local);
    }
    bool one_is_empty = num_inbox == 0 || num_archive == 0;
    if (!one_is_empty || !client_.GetOptions().GetBoolean("filter_inbox_and_archive_predicates")) {
        AddWithCount(predicates, PREDICATE_TYPE_SYSTEM_INBOX, num_inbox);
        AddWithCount(predicates, PREDICATE_TYPE_SYSTEM_ARCHIVE, num_archive);
    }
    Add(predicates,
        {PREDICATE_TYPE_SYSTEM_UNTAGGED, PREDICATE_TYPE_SYSTEM_NUM_TAGS, PREDICATE_TYPE_SYSTEM_LIMIT,
         PREDICATE_TYPE_SYSTEM_SIZE, PREDICATE_TYPE_SYSTEM_AGE, PREDICATE_TYPE_SYSTEM_KNOWN_URLS,
         PREDICATE_TYPE_SYSTEM_HASH, PREDICATE_TYPE_SYSTEM_DIMENSIONS, PREDICATE_TYPE_SYSTEM_DURATION,
         PREDICATE_TYPE_SYSTEM_HAS_AUDIO, PREDICATE_TYPE_SYSTEM_NUM_WORDS, PREDICATE_TYPE_SYSTEM_MIME,
         PREDICATE_TYPE_SYSTEM_SIMILAR_TO, PREDICATE_TYPE_SYSTEM_FILE_SERVICE, PREDICATE_TYPE_SYSTEM_TAG_AS_NUMBER,
         PREDICATE_TYPE_SYSTEM_FILE_RELATIONSHIPS, PREDICATE_TYPE_SYSTEM_FILE_VIEWING_STATS});
    return predicates;
}

}  // namespace tarvel::client
