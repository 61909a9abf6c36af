#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "foundation/base/serialisation/Serialisable.h"
#include "foundation/network/bandwidth/BandwidthRules.h"

namespace tarvel::client {

// A custom header as users share it, without anybody's approval.
struct ShareableHeader {
    std::string name;
    std::string value;
    std::string reason;

    bool operator==(const ShareableHeader&) const = default;
    JsonValue ToJson() const { return ToJsonList(name, value, reason); }
    static ShareableHeader FromJson(const JsonValue& json);
};
using ShareableHeaders = std::vector<ShareableHeader>;

// The custom headers and bandwidth rules of one domain, to be shared along with a downloader. Immutable.
class DomainMetadataPackage : public Serialisable<DomainMetadataPackage, SERIALISABLE_TYPE_DOMAIN_METADATA_PACKAGE, 1> {
public:
    explicit DomainMetadataPackage(std::string domain = "example.com",
                                   std::optional<ShareableHeaders> headers_list = std::nullopt,
                                   std::shared_ptr<const BandwidthRules> bandwidth_rules = nullptr);

    const std::string& GetDomain() const { return domain_; }
    bool HasHeaders() const { return headers_.has_value(); }
    ShareableHeaders GetHeaders() const { return headers_.value_or(ShareableHeaders()); }
    bool HasBandwidthRules() const { return bandwidth_rules_ != nullptr; }
    const std::shared_ptr<const BandwidthRules>& GetBandwidthRules() const { return bandwidth_rules_; }

    std::string GetSafeSummary() const;
    std::string GetDetailedSafeSummary() const;

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;

private:
    std::string domain_;
    std::optional<ShareableHeaders> headers_;
    std::shared_ptr<const BandwidthRules> bandwidth_rules_;
};
using DomainMetadataPackagePtr = std::shared_ptr<const DomainMetadataPackage>;

}  // namespace tarvel::client
