#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

// Encrypts the secrets that the database stores: login credentials and proxy passwords. The cipher is AES-256-GCM. Its
// random key lies in a file of its own that only the user can read, so a copy of the database alone reveals no
// password.
//
// The key is process-wide, because stored objects are built without arguments. All functions are thread-safe.

namespace tarvel::client {

inline constexpr const char* SECRETS_KEY_FILENAME = "client_secrets.key";

// Names the key file; call it at boot, before anything is loaded. The file is created when the first secret is
// protected. Throws when there is one that cannot be read now: it must not be taken for a missing one. Until this is
// called, a key that lasts as long as the process is used.
void SetSecretsKeyPath(std::filesystem::path path);

// The form to store: printable ASCII, different at each call. Throws when the key file cannot be read or written.
std::string ProtectSecret(std::string_view secret);

// The reverse. A string that is not in the protected form is returned as it is. Returns std::nullopt when the key is
// missing or another one, or when the string is damaged.
std::optional<std::string> RevealSecret(std::string_view stored);

// Whether a secret could not be revealed because there was no key file. Makes a new key then, so that the next start
// does not find the same.
bool ReplaceMissingSecretsKey();

bool IsProtectedSecret(std::string_view stored);

}  // namespace tarvel::client
