#include "client/downloader/domains/ContactHeaders.h"

#include <algorithm>

#include <fmt/format.h>

#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/downloader/domains/URLTools.h"
#include "foundation/base/TextLookup.h"
#include "foundation/base/model/Constants.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

constexpr std::string_view SITES[] = {"wikimedia.org", "wikipedia.org"};
constexpr const char* USER_AGENT = "User-Agent";

// "Mozilla", which the usual User-Agent begins with, would be taken for a browser's, and refused.
std::string MakeUserAgent(const std::string& contact) {
    return fmt::format("Tarvel/{} ({})", NETWORK_VERSION, contact);
}

// The header of a site replaces those of its subdomains, so theirs count too.
bool HasUserAgent(const NetworkContextsToCustomHeaderDicts& headers, std::string_view site) {
    return std::ranges::any_of(headers, [&](const auto& entry) {
        const auto& [context, dict] = entry;
        return context.context_type == NETWORK_CONTEXT_DOMAIN &&
               fmt::format(".{}", context.GetText()).ends_with(fmt::format(".{}", site)) &&
               std::ranges::any_of(dict, [](const auto& header) { return ToLower(header.first) == "user-agent"; });
    });
}

}  // namespace

std::string GetHomePage() {
    return TARVEL_HOME_PAGE;
}

void AddContactHeaders(NetworkDomainManager& domains, const std::string& page) {
    if (page.empty()) return;
    NetworkContextsToCustomHeaderDicts headers = domains.GetNetworkContextsToCustomHeaderDicts();
    for (std::string_view site : SITES) {
        if (HasUserAgent(headers, site)) continue;
        headers[NetworkContext::STATICGenerateForDomain(std::string(site))][USER_AGENT] = {
            MakeUserAgent(page), VALID_APPROVED,
            "This site wants to know whom it can contact. If you download much, enter a web page or e-mail address of "
            "your own: all who name the same one share its limits."};
    }
    domains.SetNetworkContextsToCustomHeaderDicts(std::move(headers));
}

std::string AdviseContactHeader(const NetworkDomainManager& domains, const std::string& url) {
    const std::string site = ConvertURLIntoSecondLevelDomain(url);
    if (!Contains(SITES, site)) return "";
    NetworkContexts contexts{GLOBAL_NETWORK_CONTEXT};
    for (std::string& domain : ConvertDomainIntoAllApplicableDomains(ConvertURLIntoDomain(url))) {
        contexts.push_back(NetworkContext::STATICGenerateForDomain(std::move(domain)));
    }
    const std::string user_agent = domains.GetHeaders(contexts)[USER_AGENT];
    if (HasText(user_agent, "://") || HasText(user_agent, "@")) return "";
    return fmt::format(
        "{} wants to know whom it can contact. Under network → data → manage http headers, add a header for that web "
        "domain: its name is {}, its value {}",
        site, USER_AGENT, MakeUserAgent("YOUR WEB PAGE OR E-MAIL ADDRESS"));
}

}  // namespace tarvel::client
