#include "client/downloader/domains/NetworkContext.h"

#include <fmt/format.h>

#include "client/core/services/KnownServices.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

bool HasTextData(NetworkContextType type) {
    return type == NETWORK_CONTEXT_DOMAIN || type == NETWORK_CONTEXT_SUBSCRIPTION;
}

}  // namespace

NetworkContext NetworkContext::STATICGenerateForDomain(std::string domain) {
    return NetworkContext(NETWORK_CONTEXT_DOMAIN, std::move(domain));
}

std::string NetworkContext::GetText() const {
    if (auto* text = std::get_if<std::string>(&context_data)) return *text;
    return GetKey().ToHex();
}

Bytes NetworkContext::GetKey() const {
    auto* key = std::get_if<Bytes>(&context_data);
    return key ? *key : Bytes();
}

bool NetworkContext::IsEphemeral() const {
    return context_type == NETWORK_CONTEXT_DOWNLOADER_PAGE || context_type == NETWORK_CONTEXT_WATCHER_PAGE;
}

std::string NetworkContext::ToString() const {
    const char* label = network_context_type_string_lookup[context_type];
    if (!HasData()) return IsDefault() ? fmt::format("{} default", label) : label;
    if (!IsTarvel()) return fmt::format("{}: {}", label, GetText());

    auto services = GetServicesOfStoredObjects();
    auto service = services ? services->FindKnownService(GetKey()) : std::nullopt;
    return fmt::format("{}: {}", label,
                       service ? service->name : "unknown service--probably deleted or an unusual test");
}

std::string NetworkContext::ToHumanString() const {
    return IsEphemeral() ? fmt::format("{} instance", network_context_type_string_lookup[context_type]) : ToString();
}

std::string NetworkContext::GetSummary() const {
    return fmt::format("{}\n\n{}", ToString(), network_context_type_description_lookup[context_type]);
}

NetworkContext NetworkContext::FromJson(const JsonValue& value) {
    return *CreateFromSerialisableTuple<NetworkContext>(value);
}

JsonValue NetworkContext::GetSerialisableInfo() const {
    return ToJsonList(context_type, HasData() ? std::optional(GetText()) : std::nullopt);
}

void NetworkContext::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    std::optional<std::string> text;
    ReadJsonList(info, context_type, text);
    if (!text) {
        context_data = std::monostate();
    } else if (HasTextData(context_type)) {
        context_data = std::move(*text);
    } else {
        context_data = Bytes::FromHex(*text);
    }
}

// Version 1 stored text data in hexadecimal, like keys.
std::pair<int, JsonValue> NetworkContext::UpdateSerialisableInfo(int version, JsonValue old_info) {
    if (version != 1) return Serialisable::UpdateSerialisableInfo(version, std::move(old_info));
    NetworkContextType type;
    std::optional<std::string> text;
    ReadJsonList(old_info, type, text);
    if (text && HasTextData(type)) text = ReplaceInvalidUTF8(Bytes::FromHex(*text).view());
    return {2, ToJsonList(type, text)};
}

}  // namespace tarvel::client
