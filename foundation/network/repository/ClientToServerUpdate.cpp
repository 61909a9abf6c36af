#include "foundation/network/repository/ClientToServerUpdate.h"

namespace tarvel::repository {

void ClientToServerUpdate::AddContent(ContentUpdateAction action, ContentPtr content, std::string reason) {
    actions_to_contents_and_reasons_[action].emplace_back(std::move(content), std::move(reason));
}

std::vector<ClientToServerUpdate::ContentAndReason> ClientToServerUpdate::GetContentDataIterator(
    ContentType content_type, ContentUpdateAction action) const {
    std::vector<ContentAndReason> result;
    if (auto found = actions_to_contents_and_reasons_.find(action); found != actions_to_contents_and_reasons_.end()) {
        for (const ContentAndReason& entry : found->second) {
            if (entry.first->GetContentType() == content_type) result.push_back(entry);
        }
    }
    return result;
}

std::set<Hash> ClientToServerUpdate::GetHashes() const {
    std::set<Hash> result;
    for (const auto& [action, contents_and_reasons] : actions_to_contents_and_reasons_) {
        for (const auto& [content, reason] : contents_and_reasons) {
            for (Hash& hash : content->GetHashes()) result.insert(std::move(hash));
        }
    }
    return result;
}

std::vector<client::ContentUpdate> ClientToServerUpdate::GetClientsideContentUpdates() const {
    std::vector<client::ContentUpdate> updates;
    for (auto [action, client_action] : {std::pair(CONTENT_UPDATE_PEND, CONTENT_UPDATE_ADD),
                                         std::pair(CONTENT_UPDATE_PETITION, CONTENT_UPDATE_DELETE)}) {
        auto found = actions_to_contents_and_reasons_.find(action);
        if (found == actions_to_contents_and_reasons_.end()) continue;
        for (const auto& [content, reason] : found->second) {
            if (auto update = ToClientsideContentUpdate(*content, client_action)) updates.push_back(*std::move(update));
        }
    }
    return updates;
}

void ClientToServerUpdate::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    actions_to_contents_and_reasons_ = FromJson<decltype(actions_to_contents_and_reasons_)>(info);
    std::erase_if(actions_to_contents_and_reasons_, [](const auto& entry) { return entry.second.empty(); });
}

std::optional<client::ContentUpdate> ToClientsideContentUpdate(const Content& content, ContentUpdateAction action) {
    const Content::Data& data = content.GetContentData();
    std::vector<Hash> list = content.GetHashes();
    client::Hashes hashes(list.begin(), list.end());
    if (const auto* pair = std::get_if<Content::TagPair>(&data)) {
        return client::ContentUpdate(content.GetContentType(), action, client::TagPairRow{pair->first, pair->second});
    }
    if (const auto* mapping = std::get_if<Content::Mapping>(&data)) {
        return client::ContentUpdate(CONTENT_TYPE_MAPPINGS, action, client::MappingRow{mapping->first, hashes});
    }
    if (const auto* mappings = std::get_if<Content::Mappings>(&data)) {
        return client::ContentUpdate(CONTENT_TYPE_MAPPINGS, action, client::MappingRow{mappings->first, hashes});
    }
    if (action == CONTENT_UPDATE_ADD) return std::nullopt;
    return client::ContentUpdate(CONTENT_TYPE_FILES, action, hashes);
}

}  // namespace tarvel::repository
