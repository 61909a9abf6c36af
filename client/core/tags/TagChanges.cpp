#include "client/core/tags/TagChanges.h"

namespace tarvel::client {

bool WouldChangeTag(const StatusesToTags& file, ContentUpdateAction action, std::string_view tag) {
    const auto has = [&](ContentStatus status) { return file[status].contains(tag); };
    switch (action) {
        case CONTENT_UPDATE_ADD:
            return !has(CONTENT_STATUS_CURRENT);
        case CONTENT_UPDATE_DELETE:
            return has(CONTENT_STATUS_CURRENT);
        case CONTENT_UPDATE_PEND:
            return !has(CONTENT_STATUS_CURRENT) && !has(CONTENT_STATUS_PENDING);
        case CONTENT_UPDATE_RESCIND_PEND:
            return has(CONTENT_STATUS_PENDING);
        case CONTENT_UPDATE_PETITION:
            return has(CONTENT_STATUS_CURRENT) && !has(CONTENT_STATUS_PETITIONED);
        case CONTENT_UPDATE_RESCIND_PETITION:
            return has(CONTENT_STATUS_PETITIONED);
        default:
            return false;
    }
}

}  // namespace tarvel::client
