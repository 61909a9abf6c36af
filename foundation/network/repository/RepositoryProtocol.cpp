#include "foundation/network/repository/RepositoryProtocol.h"

#include "foundation/base/text/PercentEncoding.h"
#include "foundation/network/repository/AccountIdentifier.h"

namespace tarvel::repository {

namespace {

const ParameterTypes& GetParameterTypes() {
    static const ParameterTypes types = {
        {"expires", ParameterType::INTEGER},
        {"num", ParameterType::INTEGER},
        {"since", ParameterType::INTEGER},
        {"content_type", ParameterType::INTEGER},
        {"action", ParameterType::INTEGER},
        {"status", ParameterType::INTEGER},
        {"access_key", ParameterType::BYTES},
        {"account_type_key", ParameterType::BYTES},
        {"subject_account_key", ParameterType::BYTES},
        {"hash", ParameterType::BYTES},
        {"registration_key", ParameterType::BYTES},
        {"subject_hash", ParameterType::BYTES},
        {"update_hash", ParameterType::BYTES},
        {"subject_tag", ParameterType::STRING},
    };
    return types;
}

// An account is named in a query by up to two plain parameters.
SerialisableDictionary SplitSubjectIdentifier(const AccountIdentifier& subject) {
    SerialisableDictionary arguments;
    if (subject.HasAccountKey()) {
        arguments.Set("subject_account_key", subject.GetAccountKey());
    } else if (const auto* mapping = std::get_if<Content::Mapping>(&subject.GetContent().GetContentData())) {
        arguments.Set("subject_hash", mapping->second);
        arguments.Set("subject_tag", mapping->first);
    } else if (const auto* files = std::get_if<Content::Files>(&subject.GetContent().GetContentData())) {
        if (!files->empty()) arguments.Set("subject_hash", files->front());
    }
    return arguments;
}

void AddToQuery(const SerialisableDictionary& arguments, std::string& query) {
    for (const auto& [name, value] : arguments) {
        if (!query.empty()) query += '&';
        query += name.As<std::string>() + '=';
        JsonValue data = value.As<JsonValue>();
        if (!data.is_string()) {
            query += DumpJson(data);
            continue;
        }
        auto type = GetParameterTypes().find(name.As<std::string>());
        bool encode = type != GetParameterTypes().end() && type->second == ParameterType::STRING;
        query += encode ? PercentEncode(AsText(data)) : AsText(data);
    }
}

}  // namespace

std::string DumpToGETQuery(const SerialisableDictionary& arguments) {
    constexpr const char* SUBJECT = "subject_identifier";
    SerialisableDictionary plain = arguments;
    plain.Remove(SUBJECT);
    std::string query;
    AddToQuery(plain, query);
    if (arguments.Has(SUBJECT)) AddToQuery(SplitSubjectIdentifier(*arguments.Get<AccountIdentifier>(SUBJECT)), query);
    return query;
}

ParsedRequestArguments ParseTarvelNetworkGETArgs(std::string_view query) {
    ParsedRequestArguments arguments = ParseRequestGETArgs(query, GetParameterTypes());
    if (arguments.Has("subject_account_key")) {
        arguments.Set("subject_identifier",
                      std::make_shared<AccountIdentifier>(arguments.Get<Bytes>("subject_account_key")));
    } else if (arguments.Has("subject_hash")) {
        Hash hash = arguments.Get<Bytes>("subject_hash");
        ContentPtr content;
        if (arguments.Has("subject_tag")) {
            content = std::make_shared<Content>(CONTENT_TYPE_MAPPING,
                                                Content::Mapping(arguments.Get<std::string>("subject_tag"), hash));
        } else {
            content = std::make_shared<Content>(CONTENT_TYPE_FILES, Content::Files{hash});
        }
        arguments.Set("subject_identifier", std::make_shared<AccountIdentifier>(std::move(content)));
    }
    return arguments;
}

Bytes DumpTarvelArgsToNetworkBytes(const SerialisableDictionary& arguments) {
    return arguments.DumpToNetworkBytes();
}

ParsedRequestArguments ParseNetworkBytesToParsedTarvelArgs(const Bytes& network_bytes) {
    if (network_bytes.empty()) return {};
    // The largest honest bodies, a moderator's answer and a server's settings, stay below a third of this.
    constexpr NetworkBytesLimits LIMITS = {.max_unpacked_size = size_t{64} << 20,
                                           .json = {.max_depth = 64, .max_values = 1'500'000}};
    auto dictionary = std::dynamic_pointer_cast<SerialisableDictionary>(CreateFromNetworkBytes(network_bytes, LIMITS));
    if (!dictionary) throw BadRequestException("The given parameter did not seem to be a JSON Object!");
    return ParsedRequestArguments(std::move(*dictionary));
}

}  // namespace tarvel::repository
