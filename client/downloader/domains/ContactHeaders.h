#pragma once

#include <string>

// Wikimedia's sites answer only programs whose User-Agent names a contact: a web page or an e-mail address.
namespace tarvel::client {

class NetworkDomainManager;

std::string GetHomePage();  // the one that this build names as its contact; empty if there is none

// Gives each of these sites a header that names the page. A site that has a User-Agent of its own keeps it.
void AddContactHeaders(NetworkDomainManager& domains, const std::string& page = GetHomePage());

// What the user can do after the site has refused a request. Empty unless it is one of these sites, and the request
// named no contact.
std::string AdviseContactHeader(const NetworkDomainManager& domains, const std::string& url);

}  // namespace tarvel::client
