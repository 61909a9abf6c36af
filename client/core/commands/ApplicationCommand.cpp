#include "client/core/commands/ApplicationCommand.h"

#include <fmt/format.h>

#include "client/core/services/KnownServices.h"

namespace tarvel::client {

std::string ApplicationCommand::ToString(const KnownServices& services) const {
    if (auto action = std::get_if<std::string>(&data_)) return *action;
    const auto& content = std::get<Content>(data_);
    auto service = services.FindKnownService(content.service_key);
    const std::string value = content.value.is_string() ? std::string(AsText(content.value)) : DumpJson(content.value);
    return fmt::format("{} {} \"{}\" for {}", content_update_string_lookup[content.action],
                       content_type_string_lookup[content.content_type], value,
                       service ? service->name : "unknown service!");
}

JsonValue ApplicationCommand::GetSerialisableInfo() const {
    if (auto action = std::get_if<std::string>(&data_)) return ToJsonList(GetCommandType(), *action);
    const auto& content = std::get<Content>(data_);
    return ToJsonList(GetCommandType(),
                      ToJsonList(content.service_key, content.content_type, content.action, content.value));
}

void ApplicationCommand::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    ApplicationCommandType type;
    JsonValue data;
    ReadJsonList(info, type, data);
    if (type == APPLICATION_COMMAND_TYPE_SIMPLE) {
        data_ = FromJson<std::string>(data);
    } else if (type == APPLICATION_COMMAND_TYPE_CONTENT) {
        Content content;
        ReadJsonList(data, content.service_key, content.content_type, content.action, content.value);
        data_ = content;
    } else {
        throw SerialisationException("There is no such kind of command!");
    }
}

std::pair<int, JsonValue> ApplicationCommand::UpdateSerialisableInfo(int version, JsonValue old_info) {
    if (version != 1) return Serialisable::UpdateSerialisableInfo(version, std::move(old_info));
    // Two actions of the duplicate filter have new names.
    JsonValue type, data;
    ReadJsonList(old_info, type, data);
    if (data == "duplicate_filter_this_is_better") data = "duplicate_filter_this_is_better_and_delete_other";
    if (data == "duplicate_filter_not_dupes") data = "duplicate_filter_false_positive";
    return {2, ToJsonList(type, data)};
}

}  // namespace tarvel::client
