#pragma once

#include <string>

namespace tarvel::client {

class NetworkEngine;

// The addresses of the site whose consent form LoginTumblrGDPR submits.
struct ConsentSite {
    std::string front_page = "http://consent.example.com/";
    std::string consent_page = "https://consent.example.com/privacy/consent";
    std::string consent_service = "https://consent.example.com/svc/privacy/consent";
};

// Agrees to a site's privacy form, so that its session gets the consent cookie, and tells the user. It waits for the
// network: call it on a worker thread. Throws network errors and ParseException.
void LoginTumblrGDPR(NetworkEngine& engine, const ConsentSite& site = {});

}  // namespace tarvel::client
