#pragma once

#include <optional>
#include <string>

#include "client/core/tags/ServiceKeysToTags.h"
#include "foundation/base/Bytes.h"
#include "foundation/base/serialisation/Json.h"

namespace tarvel::client {

// How the client API reaches the pages of the main window. Called on a request's worker thread; the implementation
// waits for the GUI thread.
class PagesAccess {
public:
    struct URLImport {
        std::string url;
        ServiceKeysToTags service_keys_to_tags = {};
        std::optional<std::string> destination_page_name = {};
        std::optional<Bytes> destination_page_key = {};
        bool show_destination_page = false;
    };
    struct URLImportResult {
        std::string normalised_url;
        std::string text;  // for the user
    };

    virtual ~PagesAccess() = default;

    // Throws URLClassException for a URL that cannot be parsed, InsufficientCredentialsException for other failures.
    virtual URLImportResult ImportURLFromAPI(const URLImport& import) = 0;
    virtual void ShowPage(const Bytes& page_key) = 0;  // throws DataMissing when no page has the key
    virtual JsonMap GetCurrentSessionPageAPIInfoDict() = 0;
    virtual std::optional<JsonMap> GetPageAPIInfoDict(const Bytes& page_key, bool simple) = 0;
};

}  // namespace tarvel::client
