#include "client/http/api/TarvelResourceClientAPI.h"
#include "client/http/api/TarvelServiceClientAPI.h"
#include "client/media/db_actions/FileActions.h"
#include "foundation/base/Exceptions.h"
#include "foundation/runtime/database/TarvelDB.h"

namespace tarvel::client {

namespace {

class TarvelResourceClientAPIRestrictedAddURLs
    : public TarvelResourceClientAPIPermitted<CLIENT_API_PERMISSION_ADD_URLS> {
public:
    using TarvelResourceClientAPIPermitted::TarvelResourceClientAPIPermitted;
};

class TarvelResourceClientAPIRestrictedAddURLsAssociateURL : public TarvelResourceClientAPIRestrictedAddURLs {
public:
    using TarvelResourceClientAPIRestrictedAddURLs::TarvelResourceClientAPIRestrictedAddURLs;
    ResponseContext ThreadDoPOSTJob(TarvelRequest& request) override {
        auto urls_to_add = GetURLs(request, "url_to_add", "urls_to_add");
        auto urls_to_delete = GetURLs(request, "url_to_delete", "urls_to_delete");
        if (urls_to_add.empty() && urls_to_delete.empty()) {
            throw BadRequestException("Did not find any URLs to add or delete!");
        }
        std::set<Hash> hashes = GetHashes(request);
        if (hashes.empty()) throw BadRequestException("Did not find any hashes to apply the urls to!");

        std::vector<ContentUpdate> updates;
        auto add = [&](ContentUpdateAction action, const std::set<std::string>& urls) {
            if (!urls.empty()) updates.emplace_back(CONTENT_TYPE_URLS, action, URLsRow{urls, hashes});
        };
        add(CONTENT_UPDATE_ADD, urls_to_add);
        add(CONTENT_UPDATE_DELETE, urls_to_delete);
        ServiceKeysToContentUpdates all{{COMBINED_LOCAL_FILE_SERVICE_KEY, std::move(updates)}};
        context_.db.WriteSynchronous(action::content_updates,
                                     std::make_shared<const ServiceKeysToContentUpdates>(std::move(all)), true);
        return ResponseContext(200);
    }

private:
    static std::set<std::string> GetURLs(const TarvelRequest& request, const char* one, const char* several) {
        std::set<std::string> urls;
        if (auto url = request.parsed_request_args.GetOptional<std::string>(one)) urls.insert(*url);
        for (const JsonValue& item : request.parsed_request_args.GetValue<std::vector<JsonValue>>(several, {})) {
            if (item.is_string()) urls.insert(FromJson<std::string>(item));
        }
        return urls;
    }
};

}  // namespace

void TarvelServiceClientAPI::AddAddURLsPaths() {
    AddClientResource<TarvelResourceClientAPIRestrictedAddURLsAssociateURL>("add_urls/associate_url");
}

}  // namespace tarvel::client
