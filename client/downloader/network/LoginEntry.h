#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "foundation/base/Bytes.h"
#include "foundation/base/TextLookup.h"

namespace tarvel::client {

enum LoginValidity : int {
    VALIDITY_VALID = 0,
    VALIDITY_UNTESTED = 1,
    VALIDITY_INVALID = 2,
};
inline constexpr TextLookup<LoginValidity, 3> validity_str_lookup{{{
    {VALIDITY_VALID, "valid"},
    {VALIDITY_UNTESTED, "untested"},
    {VALIDITY_INVALID, "invalid"},
}}};

// What a site's login is needed for.
enum LoginAccessType : int {
    LOGIN_ACCESS_TYPE_EVERYTHING = 0,
    LOGIN_ACCESS_TYPE_NSFW = 1,
    LOGIN_ACCESS_TYPE_SPECIAL = 2,
    LOGIN_ACCESS_TYPE_USER_PREFS_ONLY = 3,
};
inline constexpr TextLookup<LoginAccessType, 4> login_access_type_str_lookup{{{
    {LOGIN_ACCESS_TYPE_EVERYTHING, "Everything"},
    {LOGIN_ACCESS_TYPE_NSFW, "NSFW"},
    {LOGIN_ACCESS_TYPE_SPECIAL, "Special"},
    {LOGIN_ACCESS_TYPE_USER_PREFS_ONLY, "User prefs"},
}}};
inline constexpr TextLookup<LoginAccessType, 4> login_access_type_default_description_lookup{{{
    {LOGIN_ACCESS_TYPE_EVERYTHING, "Login required to access any content."},
    {LOGIN_ACCESS_TYPE_NSFW, "Login required to access NSFW content."},
    {LOGIN_ACCESS_TYPE_SPECIAL, "Login required to access special content."},
    {LOGIN_ACCESS_TYPE_USER_PREFS_ONLY, "Login only required to access user preferences."},
}}};

// What the user entered, by the names that the login script defines.
using LoginCredentials = std::map<std::string, std::string>;

// How the client logs in to one domain, and how that went last time.
struct LoginEntry {
    Bytes login_script_key = {};
    std::string login_script_name = {};
    LoginCredentials credentials = {};
    LoginAccessType access_type = LOGIN_ACCESS_TYPE_EVERYTHING;
    std::string access_text = {};
    bool active = false;
    LoginValidity validity = VALIDITY_UNTESTED;
    std::string validity_error_text = {};
    int64_t no_work_until = 0;
    std::string no_work_until_reason = {};

    bool operator==(const LoginEntry&) const = default;
};

using DomainsToLoginInfo = std::map<std::string, LoginEntry>;

}  // namespace tarvel::client
