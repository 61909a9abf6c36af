#pragma once

#include <optional>
#include <string>

namespace tarvel::client {

class NetworkEngine;

// The addresses of the site whose consent form LoginTumblrGDPR submits.
struct ConsentSite {
    std::string front_page;
    std::string consent_page;
    std::string consent_service;
};

// Reads them from the environment variables TARVEL_CONSENT_FRONT_PAGE, TARVEL_CONSENT_PAGE and TARVEL_CONSENT_SERVICE.
// No value unless all three are set.
std::optional<ConsentSite> GetConsentSite();

// Agrees to a site's privacy form, so that its session gets the consent cookie, and tells the user. It waits for the
// network: call it on a worker thread. Throws network errors and ParseException.
void LoginTumblrGDPR(NetworkEngine& engine, const ConsentSite& site);

}  // namespace tarvel::client
