#pragma once

#include <compare>
#include <string>
#include <variant>
#include <vector>

#include "client/core/ClientConstants.h"
#include "foundation/base/serialisation/Serialisable.h"

namespace tarvel::client {

// A scope of network traffic: everything, one service, one web domain, one subscription query or one page. Bandwidth,
// sessions, custom headers and logins are kept per context. A small value that serves as a map key.
class NetworkContext : public Serialisable<NetworkContext, SERIALISABLE_TYPE_NETWORK_CONTEXT, 2> {
public:
    // Text for web domains and subscriptions, a key for the other types, nothing for the default context of a type.
    using Data = std::variant<std::monostate, std::string, Bytes>;

    NetworkContext() = default;  // the global context
    explicit NetworkContext(NetworkContextType type, Data data = {})
        : context_type(type), context_data(std::move(data)) {}
    static NetworkContext STATICGenerateForDomain(std::string domain);

    NetworkContextType context_type = NETWORK_CONTEXT_GLOBAL;
    Data context_data;

    bool HasData() const { return context_data.index() != 0; }
    std::string GetText() const;  // the domain or the subscription's name; a key in hexadecimal; empty without data
    Bytes GetKey() const;         // empty unless the data is a key

    bool IsDefault() const { return !HasData() && context_type != NETWORK_CONTEXT_GLOBAL; }
    bool IsEphemeral() const;  // belongs to one page, and its usage is not saved
    bool IsTarvel() const { return context_type == NETWORK_CONTEXT_TARVEL; }

    std::string ToString() const;       // "web domain: example.com"
    std::string ToHumanString() const;  // the same, but without the key of an ephemeral context
    std::string GetSummary() const;

    // A context stands in other objects as its tuple.
    JsonValue ToJson() const { return GetSerialisableTuple(); }
    static NetworkContext FromJson(const JsonValue& value);

    friend bool operator==(const NetworkContext& a, const NetworkContext& b) {
        return a.context_type == b.context_type && a.context_data == b.context_data;
    }
    friend std::strong_ordering operator<=>(const NetworkContext& a, const NetworkContext& b) {
        if (a.context_type != b.context_type) return a.context_type <=> b.context_type;
        return a.context_data <=> b.context_data;
    }

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;
    std::pair<int, JsonValue> UpdateSerialisableInfo(int version, JsonValue old_info) override;
};

using NetworkContexts = std::vector<NetworkContext>;

inline const NetworkContext GLOBAL_NETWORK_CONTEXT;

}  // namespace tarvel::client

template <>
struct std::hash<tarvel::client::NetworkContext> {
    size_t operator()(const tarvel::client::NetworkContext& context) const noexcept {
        return std::hash<tarvel::client::NetworkContext::Data>()(context.context_data) * 31 + context.context_type;
    }
};
