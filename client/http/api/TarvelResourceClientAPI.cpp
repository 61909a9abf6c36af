#include "client/http/api/TarvelResourceClientAPI.h"

#include <fmt/format.h>

#include "client/core/services/ServicesManager.h"
#include "client/http/api/APIManager.h"
#include "foundation/base/Exceptions.h"
#include "foundation/files/reading/Sha256.h"

namespace tarvel::client {

namespace {

constexpr uint64_t MAX_JSON_SIZE = 128 << 20;  // a million hashes need half of it
constexpr uint64_t LARGE_JSON_SIZE = 256 << 10;
constexpr const char* ACCESS_KEY = "Tarvel-Client-API-Access-Key";
constexpr const char* SESSION_KEY = "Tarvel-Client-API-Session-Key";

const ParameterTypes parameter_types = {
    {"file_id", ParameterType::INTEGER},
    {"hash", ParameterType::BYTES},
    {"destination_page_key", ParameterType::BYTES},
    {"page_key", ParameterType::BYTES},
    {ACCESS_KEY, ParameterType::BYTES},
    {SESSION_KEY, ParameterType::BYTES},
    {"name", ParameterType::STRING},
    {"url", ParameterType::STRING},
    {"domain", ParameterType::STRING},
    {"basic_permissions", ParameterType::JSON},
    {"system_inbox", ParameterType::JSON},
    {"system_archive", ParameterType::JSON},
    {"tags", ParameterType::JSON},
    {"file_ids", ParameterType::JSON},
    {"only_return_identifiers", ParameterType::JSON},
    {"simple", ParameterType::JSON},
    {"hashes", ParameterType::JSON_BYTE_LIST},
};

// Keys and hashes are checked here, so that the caller learns which one is wrong. Empty ones count as absent.
std::optional<JsonValue> ReadBodyArgument(std::string_view name, const JsonValue& value) {
    auto type = parameter_types.find(name);
    bool is_bytes = type != parameter_types.end() && type->second == ParameterType::BYTES;
    bool is_list = type != parameter_types.end() && type->second == ParameterType::JSON_BYTE_LIST;
    if (!is_bytes && !is_list) return value;
    try {
        if (is_bytes) {
            auto bytes = FromJson<Bytes>(value);
            return bytes.empty() ? std::nullopt : std::optional(ToJson(bytes));
        }
        auto list = FromJson<std::vector<Bytes>>(value);
        std::erase_if(list, [](const Bytes& bytes) { return bytes.empty(); });
        return list.empty() ? std::nullopt : std::optional(ToJson(list));
    } catch (const SerialisationException&) {
        throw BadRequestException(fmt::format("I was expecting to parse '{}' as a {}, but it failed.", name,
                                              is_list ? "list of hex strings" : "hex string"));
    }
}

// Finds "name": "hex" in a JSON text without building its tree.
std::optional<Bytes> ScanForKey(std::string_view json, std::string_view name) {
    const std::string quoted = fmt::format("\"{}\"", name);
    const size_t found = json.find(quoted);
    if (found == json.npos) return std::nullopt;
    const size_t quote = json.find_first_not_of(": \t\r\n", found + quoted.size());
    if (quote == json.npos || json[quote] != '"') return std::nullopt;
    const std::string_view hex = json.substr(quote + 1, 2 * SHA256_SIZE);
    if (hex.size() % 2 != 0 || hex.find_first_not_of("0123456789abcdefABCDEF") != hex.npos) return std::nullopt;
    return Bytes::FromHex(hex);
}

[[noreturn]] void ThrowNoKey() {
    throw MissingCredentialsException("No access key or session key provided!");
}

}  // namespace

// ---- arguments

void TarvelResourceClientAPI::CallbackParseGETArgs(TarvelRequest& request) {
    request.parsed_request_args = ParseRequestGETArgs(request.query, parameter_types);
}

void TarvelResourceClientAPI::CallbackParsePOSTArgs(TarvelRequest& request) {
    constexpr JsonLimits LIMITS = {.max_values = 3'000'000};
    BodyKind kind = GetBodyKind(request);
    if (kind == BodyKind::NONE) return;
    if (kind == BodyKind::JSON) {
        if (request.body.size() > LARGE_JSON_SIZE) WaitForLargeBodyTurn(request);
        JsonValue body = ParseJson(request.body.Read(MAX_JSON_SIZE), LIMITS);
        if (!body.is_object()) throw BadRequestException("The given parameter did not seem to be a JSON Object!");
        for (const auto& [name, value] : body.get_object()) {
            if (auto argument = ReadBodyArgument(name, value)) {
                request.parsed_request_args.Set(std::string_view(name), *argument);
            }
        }
    }
    ReportDataUsed(request, static_cast<int64_t>(request.body.size()));
}

ResponseContext TarvelResourceClientAPI::AnswerJson(const JsonValue& answer) {
    return ResponseContext(200, APPLICATION_JSON, DumpJson(answer));
}

ServiceKey TarvelResourceClientAPI::FindTagService(const std::string& name) const {
    try {
        return context_.services.GetServiceKeyFromName({LOCAL_TAG, TAG_REPOSITORY}, name);
    } catch (const DataMissing&) {
        throw BadRequestException(fmt::format("Could not find the service \"{}\"!", name));
    }
}

PagesAccess& TarvelResourceClientAPI::GetPages() const {
    if (!context_.pages) throw NotFoundException("This client has no pages!");
    return *context_.pages;
}

std::set<Hash> TarvelResourceClientAPI::GetHashes(const TarvelRequest& request) {
    const auto& arguments = request.parsed_request_args;
    auto hashes = arguments.GetValue<std::set<Hash>>("hashes", {});
    if (auto hash = arguments.GetOptional<Hash>("hash")) hashes.insert(*hash);
    for (const Hash& hash : hashes) {  // the database would take anything for a new file
        if (hash.size() != SHA256_SIZE) throw BadRequestException(hash.ToHex() + " is not the hash of a file!");
    }
    return hashes;
}

// ---- keys

void TarvelResourceClientAPIRestricted::CallbackEstablishAccountFromHeader(TarvelRequest& request) {
    EstablishAPIPermissions(request, [&](const char* name) -> std::optional<Bytes> {
        auto text = request.GetHeader(name);
        if (!text) return std::nullopt;
        try {
            return Bytes::FromHex(*text);
        } catch (const SerialisationException&) {
            throw TarvelException(fmt::format("Problem parsing {}!", name));
        }
    });
    if (request.method != "POST") return;
    if (GetBodyKind(request) == BodyKind::JSON) {  // may hold the key
        request.max_body_size = std::min(request.max_body_size, MAX_JSON_SIZE);
    } else {  // whoever may not send a file learns it before they do
        if (!request.client_api_permissions) ThrowNoKey();
        CheckAPIPermissions(request);
    }
}

// Parsing takes several times the size of the text, so a large body is parsed only for a caller who is admitted.
void TarvelResourceClientAPIRestricted::CallbackParsePOSTArgs(TarvelRequest& request) {
    if (GetBodyKind(request) == BodyKind::JSON && request.body.size() > LARGE_JSON_SIZE) {
        if (!request.client_api_permissions) {
            WaitForLargeBodyTurn(request);
            const std::string body = request.body.Read(MAX_JSON_SIZE);
            EstablishAPIPermissions(request, [&](const char* name) { return ScanForKey(body, name); });
            if (!request.client_api_permissions) ThrowNoKey();
        }
        CheckAPIPermissions(request);
    }
    TarvelResourceClientAPI::CallbackParsePOSTArgs(request);
}

void TarvelResourceClientAPIRestricted::CallbackEstablishAccountFromArgs(TarvelRequest& request) {
    if (request.client_api_permissions) return;
    EstablishAPIPermissions(request,
                            [&](const char* name) { return request.parsed_request_args.GetOptional<Bytes>(name); });
    if (!request.client_api_permissions) ThrowNoKey();
}

void TarvelResourceClientAPIRestricted::EstablishAPIPermissions(TarvelRequest& request, const GetKey& get_key) {
    auto access_key = get_key(ACCESS_KEY);
    if (!access_key) {
        auto session_key = get_key(SESSION_KEY);
        if (!session_key) return;
        try {
            access_key = context_.api_manager.GetAccessKey(*session_key);
        } catch (const DataMissing& error) {
            throw SessionException(error.what());
        }
    }
    try {
        request.client_api_permissions = context_.api_manager.GetPermissions(*access_key);
    } catch (const DataMissing& error) {
        throw InsufficientCredentialsException(error.what());
    }
}

}  // namespace tarvel::client
