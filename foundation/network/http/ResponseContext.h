#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "foundation/base/Bytes.h"
#include "foundation/base/model/Mimes.h"

namespace tarvel {

// A cookie for the caller, with attributes such as {"Max-Age", "3600"}.
struct ResponseCookie {
    std::string name;
    std::string value;
    std::vector<std::pair<std::string, std::string>> attributes;
};

// What the job of a path answers.
//
//     return ResponseContext(200);
//     return ResponseContext(200, TEXT_HTML, "<html>...");
//     return ResponseContext(200, APPLICATION_JSON, DumpTarvelArgsToNetworkBytes(answer));
//     return ResponseContext(200, mime, path);  // the file is sent from the disk
struct ResponseContext {
    explicit ResponseContext(int status_code) : status_code(status_code) {}
    ResponseContext(int status_code, Mime mime) : status_code(status_code), mime(mime) {}
    ResponseContext(int status_code, Mime mime, std::string body)
        : status_code(status_code), mime(mime), body(std::move(body)) {}
    ResponseContext(int status_code, Mime mime, const char* body)
        : ResponseContext(status_code, mime, std::string(body)) {}
    ResponseContext(int status_code, Mime mime, const Bytes& body) : ResponseContext(status_code, mime, body.str()) {}
    ResponseContext(int status_code, Mime mime, std::filesystem::path path)
        : status_code(status_code), mime(mime), path(std::move(path)) {}

    int status_code;
    Mime mime = APPLICATION_JSON;
    std::optional<std::string> body;
    std::optional<std::filesystem::path> path;
    std::vector<ResponseCookie> cookies;
};

}  // namespace tarvel
