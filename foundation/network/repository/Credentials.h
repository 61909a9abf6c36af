#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <tuple>
#include <utility>

#include "foundation/base/serialisation/Serialisable.h"

namespace tarvel::repository {

// Where a remote service is, and the key by which it knows this user. Has no lock.
class Credentials : public Serialisable<Credentials, SERIALISABLE_TYPE_CREDENTIALS, 1> {
public:
    Credentials() = default;
    Credentials(std::string host, int port, std::optional<Bytes> access_key = std::nullopt);

    const std::string& GetHost() const { return host_; }
    int GetPort() const { return port_; }
    std::pair<std::string, int> GetAddress() const { return {host_, port_}; }
    void SetAddress(std::string host, int port);

    bool HasAccessKey() const { return access_key_.has_value(); }
    const std::optional<Bytes>& GetAccessKey() const { return access_key_; }
    void SetAccessKey(std::optional<Bytes> access_key);  // empty bytes are no key

    // "KEY@HOST:PORT" or "HOST:PORT", as users pass them on. It holds the key: never log or show it unasked.
    std::string GetConnectionString() const;

    // Reads what GetConnectionString gives, with blanks around it. No text gives a default address. Throws DataMissing
    // with a text for the user when the key or the port cannot be read.
    static std::tuple<std::string, int, std::optional<Bytes>> ParseConnectionString(
        std::optional<std::string_view> connection_string);
    static Credentials GenerateCredentialsFromConnectionString(std::optional<std::string_view> connection_string);

    friend bool operator==(const Credentials& a, const Credentials& b) {
        return a.host_ == b.host_ && a.port_ == b.port_ && a.access_key_ == b.access_key_;
    }

protected:
    JsonValue GetSerialisableInfo() const override { return ToJsonList(host_, port_, access_key_); }
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override {
        ReadJsonList(info, host_, port_, access_key_);
    }

private:
    std::string host_ = "hostname";
    int port_ = 80;
    std::optional<Bytes> access_key_;
};

}  // namespace tarvel::repository
