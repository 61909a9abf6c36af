#include "client/core/commands/ContentUpdateTools.h"

#include <vector>

#include <fmt/format.h>

#include "client/core/services/KnownServices.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

ServiceKeysToContentUpdates ConvertServiceKeysToTagsToServiceKeysToContentUpdates(
    const Hashes& hashes, const std::map<ServiceKey, std::set<std::string>>& service_keys_to_tags,
    const KnownServices& services) {
    ServiceKeysToContentUpdates result;
    for (const auto& [service_key, tags] : service_keys_to_tags) {
        auto service = services.FindKnownService(service_key);
        if (!service) continue;  // deleted meanwhile
        const auto action = service->type == LOCAL_TAG ? CONTENT_UPDATE_ADD : CONTENT_UPDATE_PEND;
        for (const std::string& tag : tags) {
            result[service_key].emplace_back(CONTENT_TYPE_MAPPINGS, action, MappingRow{tag, hashes});
        }
    }
    return result;
}

std::optional<ContentUpdateAction> GetInverseAction(ContentType data_type, ContentUpdateAction action) {
    bool files = data_type == CONTENT_TYPE_FILES;
    if (!files && data_type != CONTENT_TYPE_MAPPINGS) return std::nullopt;
    switch (action) {
        case CONTENT_UPDATE_PEND:
            return CONTENT_UPDATE_RESCIND_PEND;
        case CONTENT_UPDATE_RESCIND_PEND:
            return CONTENT_UPDATE_PEND;
        case CONTENT_UPDATE_PETITION:
            return CONTENT_UPDATE_RESCIND_PETITION;
        case CONTENT_UPDATE_ARCHIVE:
            return files ? std::optional(CONTENT_UPDATE_INBOX) : std::nullopt;
        case CONTENT_UPDATE_INBOX:
            return files ? std::optional(CONTENT_UPDATE_ARCHIVE) : std::nullopt;
        case CONTENT_UPDATE_ADD:
            return files ? std::nullopt : std::optional(CONTENT_UPDATE_DELETE);
        case CONTENT_UPDATE_DELETE:
            return files ? std::nullopt : std::optional(CONTENT_UPDATE_ADD);
        default:
            return std::nullopt;
    }
}

std::string ConvertServiceKeysToContentUpdatesToPrettyString(const ServiceKeysToContentUpdates& updates,
                                                             const KnownServices& services) {
    Hashes files;
    bool changes_tags = false;
    std::set<std::string> actions;
    std::vector<std::string> names;
    for (const auto& [service_key, service_updates] : updates) {
        if (service_updates.empty()) continue;
        auto service = services.FindKnownService(service_key);
        names.push_back(service ? service->name : "unknown service");
        for (const ContentUpdate& update : service_updates) {
            changes_tags |= update.GetDataType() == CONTENT_TYPE_MAPPINGS;
            if (update.IsInboxRelated()) names.clear();  // the inbox is of no service that the user thinks of
            actions.insert(content_update_string_lookup[update.GetAction()]);
            files.merge(update.GetHashes());
        }
    }
    std::string text = names.empty() ? "" : JoinTexts(names, ", ") + "->";
    return fmt::format("{}{}{}{}", text, JoinTexts(actions, ", "), changes_tags ? " tags for " : " ",
                       ToHumanCount(std::ssize(files), "file"));
}

}  // namespace tarvel::client
