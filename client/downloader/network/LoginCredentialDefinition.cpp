#include "client/downloader/network/LoginCredentialDefinition.h"

#include <fmt/format.h>

namespace tarvel::client {

void LoginCredentialDefinition::Test(std::string_view text) const {
    try {
        string_match_.TestSecret(text, "the entered text");
    } catch (const StringMatchException& error) {
        throw ValidationException(fmt::format("Could not validate \"{}\" credential: {}", name_, error.what()));
    }
}

}  // namespace tarvel::client
