#include "client/downloader/domains/DomainMetadataPackage.h"

#include <fmt/format.h>

#include "foundation/base/text/Text.h"

namespace tarvel::client {

ShareableHeader ShareableHeader::FromJson(const JsonValue& json) {
    ShareableHeader header;
    ReadJsonList(json, header.name, header.value, header.reason);
    return header;
}

DomainMetadataPackage::DomainMetadataPackage(std::string domain, std::optional<ShareableHeaders> headers_list,
                                             std::shared_ptr<const BandwidthRules> bandwidth_rules)
    : domain_(std::move(domain)), headers_(std::move(headers_list)), bandwidth_rules_(std::move(bandwidth_rules)) {}

std::string DomainMetadataPackage::GetSafeSummary() const {
    std::vector<std::string> contents;
    if (HasBandwidthRules()) contents.emplace_back("bandwidth rules");
    if (HasHeaders()) contents.emplace_back("headers");
    return fmt::format("{} - {}", JoinTexts(contents, " and "), domain_);
}

std::string DomainMetadataPackage::GetDetailedSafeSummary() const {
    std::string summary = fmt::format("For domain \"{}\":", domain_);
    if (HasBandwidthRules()) {
        summary += "\n\nBandwidth rules: ";
        for (const BandwidthRule& rule : bandwidth_rules_->GetRules()) {
            summary += fmt::format("\n{}", ConvertBandwidthRuleToString(rule));
        }
    }
    if (HasHeaders()) {
        summary += "\n\nHeaders: ";
        for (const auto& [name, value, reason] : *headers_)
            summary += fmt::format("\n{} : {} - {}", name, value, reason);
    }
    return summary;
}

JsonValue DomainMetadataPackage::GetSerialisableInfo() const {
    return ToJsonList(domain_, headers_, bandwidth_rules_ ? std::optional(bandwidth_rules_) : std::nullopt);
}

void DomainMetadataPackage::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    std::optional<std::shared_ptr<const BandwidthRules>> rules;
    ReadJsonList(info, domain_, headers_, rules);
    bandwidth_rules_ = rules.value_or(nullptr);
}

}  // namespace tarvel::client
