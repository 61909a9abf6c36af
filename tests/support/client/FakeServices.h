#pragma once

#include <algorithm>
#include <initializer_list>
#include <vector>

#include "client/core/services/KnownServices.h"

namespace tarvel::test {

// A fixed list of services, for code that is tested without a database. List them by name.
class FakeServices : public client::KnownServices {
public:
    FakeServices(std::initializer_list<client::KnownService> services = {}) : services_(services) {}

    std::optional<client::KnownService> FindKnownService(const ServiceKey& key) const override {
        const auto found = std::ranges::find(services_, key, &client::KnownService::key);
        return found == services_.end() ? std::nullopt : std::optional(*found);
    }
    std::vector<client::KnownService> GetKnownServices(const std::vector<ServiceType>& types) const override {
        auto result = services_;
        std::erase_if(result, [&](const auto& service) { return std::ranges::count(types, service.type) == 0; });
        return result;
    }

private:
    std::vector<client::KnownService> services_;
};

}  // namespace tarvel::test
