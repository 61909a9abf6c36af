#include "foundation/network/repository/Credentials.h"

#include <charconv>

#include <fmt/format.h>

#include "foundation/base/text/Text.h"

namespace tarvel::repository {

Credentials::Credentials(std::string host, int port, std::optional<Bytes> access_key)
    : host_(std::move(host)), port_(port) {
    SetAccessKey(std::move(access_key));
}

void Credentials::SetAddress(std::string host, int port) {
    host_ = std::move(host);
    port_ = port;
}

void Credentials::SetAccessKey(std::optional<Bytes> access_key) {
    if (access_key && access_key->empty()) access_key.reset();
    access_key_ = std::move(access_key);
}

std::string Credentials::GetConnectionString() const {
    return fmt::format("{}{}:{}", access_key_ ? access_key_->ToHex() + "@" : "", host_, port_);
}

std::tuple<std::string, int, std::optional<Bytes>> Credentials::ParseConnectionString(
    std::optional<std::string_view> connection_string) {
    if (!connection_string) return {"hostname", 80, std::nullopt};
    std::string_view address = Trim(*connection_string);

    std::optional<Bytes> access_key;
    if (size_t at = address.find('@'); at != std::string_view::npos) {
        try {
            access_key = Bytes::FromHex(address.substr(0, at));
        } catch (const SerialisationException&) {
            throw DataMissing("Could not parse that access key! It should be a 64 character hexadecimal string!");
        }
        if (access_key->empty()) access_key.reset();
        address = address.substr(at + 1);
    }

    size_t colon = address.find(':');
    std::string_view digits = colon == std::string_view::npos ? "" : Trim(address.substr(colon + 1));
    int port = -1;
    auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), port);
    if (error != std::errc() || end != digits.data() + digits.size() || port < 0 || port > 65535) {
        throw DataMissing("Could not parse that port! It should be an integer between 0 and 65535!");
    }

    std::string host(Trim(address.substr(0, colon)));
    if (host == "localhost") host = "127.0.0.1";
    return {host, port, access_key};
}

Credentials Credentials::GenerateCredentialsFromConnectionString(std::optional<std::string_view> connection_string) {
    auto [host, port, access_key] = ParseConnectionString(connection_string);
    return Credentials(host, port, access_key);
}

}  // namespace tarvel::repository
