#pragma once

#include <map>
#include <set>
#include <string>

#include "foundation/base/serialisation/Serialisable.h"

namespace tarvel::client {

// Tags for several tag services, such as those that an import gives its files. Its owner guards it.
class ServiceKeysToTags : public Serialisable<ServiceKeysToTags, SERIALISABLE_TYPE_SERVICE_KEYS_TO_TAGS, 1> {
public:
    using Map = std::map<ServiceKey, std::set<std::string>>;

    ServiceKeysToTags() = default;
    explicit ServiceKeysToTags(Map tags) : tags_(std::move(tags)) {}

    // Returns an empty set for an unknown service.
    const std::set<std::string>& Get(const ServiceKey& service_key) const {
        static const std::set<std::string> none;
        auto found = tags_.find(service_key);
        return found == tags_.end() ? none : found->second;
    }
    // Adds the service if it is missing.
    std::set<std::string>& operator[](const ServiceKey& service_key) { return tags_[service_key]; }

    auto begin() const { return tags_.begin(); }
    auto end() const { return tags_.end(); }
    size_t size() const { return tags_.size(); }
    bool empty() const { return tags_.empty(); }
    friend bool operator==(const ServiceKeysToTags& a, const ServiceKeysToTags& b) { return a.tags_ == b.tags_; }

protected:
    JsonValue GetSerialisableInfo() const override { return ToJson(tags_); }
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override { tags_ = FromJson<Map>(info); }

private:
    Map tags_;
};

}  // namespace tarvel::client
