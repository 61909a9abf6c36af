#include "client/downloader/network/ConsentLogin.h"

#include <cstdlib>

#include "client/downloader/network/NetworkEngine.h"
#include "client/downloader/network/NetworkJob.h"
#include "client/downloader/parsing/ParseFormulaHTML.h"
#include "foundation/base/text/Print.h"

namespace tarvel::client {

std::optional<ConsentSite> GetConsentSite() {
    const auto read = [](const char* name) {
        const char* value = std::getenv(name);
        return std::string(value ? value : "");
    };
    ConsentSite site{read("TARVEL_CONSENT_FRONT_PAGE"), read("TARVEL_CONSENT_PAGE"), read("TARVEL_CONSENT_SERVICE")};
    if (site.front_page.empty() || site.consent_page.empty() || site.consent_service.empty()) return std::nullopt;
    return site;
}

void LoginTumblrGDPR(NetworkEngine& engine, const ConsentSite& site) {
    auto send = [&engine](const NetworkJobPtr& job) {
        job->SetForLogin(true);
        engine.AddJob(job);
        job->WaitUntilDone();
    };

    auto front_page = std::make_shared<NetworkJob>("GET", site.front_page);
    send(front_page);
    const ParseFormulaHTML formula({ParseRuleHTML({.tag_name = "meta", .tag_attributes = {{"id", "tumblr_form_key"}}})},
                                   HTML_CONTENT_ATTRIBUTE, "content");
    const std::vector<std::string> form_keys = formula.ParseTexts({}, front_page->GetContentText());
    if (form_keys.size() != 1) {
        throw ParseException("Could not figure out the tumblr form key for the GDPR click-through.");
    }

    NetworkJobArguments request;
    request.body = R"({"eu_resident":true,"gdpr_is_acceptable_age":true,"gdpr_consent_core":true,)"
                   R"("gdpr_consent_first_party_ads":true,"gdpr_consent_third_party_ads":true,)"
                   R"("gdpr_consent_search_history":true,"redirect_to":""})";
    request.referral_url = site.consent_page;
    auto consent = std::make_shared<NetworkJob>("POST", site.consent_service, std::move(request));
    consent->AddAdditionalHeader("Accept", "application/json, text/javascript, */*; q=0.01");
    consent->AddAdditionalHeader("Content-Type", "application/json");
    consent->AddAdditionalHeader("X-Requested-With", "XMLHttpRequest");
    consent->AddAdditionalHeader("X-tumblr-form-key", form_keys.front());
    send(consent);

    ShowText("Looks like tumblr GDPR click-through worked! It should hold for a year.");
}

}  // namespace tarvel::client
