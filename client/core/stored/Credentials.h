#pragma once

#include <optional>
#include <string>
#include <utility>

#include <fmt/format.h>

#include "foundation/base/Bytes.h"
#include "foundation/base/serialisation/Yaml.h"

namespace tarvel::client {

// Where a server is and who may use it, as older versions stored it. What the client talks to servers with is
// tarvel::repository::Credentials.
class Credentials : public TarvelYAMLBase {
public:
    Credentials(std::string host, int port, std::optional<Bytes> access_key = std::nullopt)
        : host_(host == "localhost" ? "127.0.0.1" : std::move(host)), port_(port), access_key_(std::move(access_key)) {}

    std::pair<std::string, int> GetAddress() const { return {host_, port_}; }
    bool HasAccessKey() const { return access_key_ && !access_key_->empty(); }
    const std::optional<Bytes>& GetAccessKey() const { return access_key_; }
    void SetAccessKey(std::optional<Bytes> access_key) { access_key_ = std::move(access_key); }

    // "KEY@HOST:PORT", or without the key when there is none. Whoever has it may use the account.
    std::string GetConnectionString() const {
        return fmt::format("{}{}:{}", HasAccessKey() ? access_key_->ToHex() + "@" : "", host_, port_);
    }

    friend bool operator==(const Credentials& a, const Credentials& b) {
        return a.GetAddress() == b.GetAddress() && a.access_key_ == b.access_key_;
    }

    YamlValue ToYaml() const override {
        YamlValue::Map record{.tag = "Credentials"};
        record.entries.Set("host", host_);
        record.entries.Set("port", port_);
        record.entries.Set("access_key", access_key_);
        return record;
    }
    static Credentials FromYaml(const YamlValue& value) {
        return {value.Get<std::string>("host"), value.Get<int>("port"), value.Get<std::optional<Bytes>>("access_key")};
    }

private:
    std::string host_;
    int port_;
    std::optional<Bytes> access_key_;
};

}  // namespace tarvel::client
