#pragma once

#include <cstdlib>
#include <optional>
#include <string>

namespace tarvel::client {

// Tarvel has no public tag repository of its own. Whoever runs one for a group names it in environment variables that
// begin with TARVEL_PUBLIC_TAG_REPOSITORY_: HOST, PORT and KEY, and OLD_HOST if it has moved. No value: not set.
inline std::optional<std::string> GetPublicTagRepositorySetting(const std::string& name) {
    const char* value = std::getenv(("TARVEL_PUBLIC_TAG_REPOSITORY_" + name).c_str());
    return value && *value ? std::optional<std::string>(value) : std::nullopt;
}

}  // namespace tarvel::client
