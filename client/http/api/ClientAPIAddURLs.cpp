#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/http/PagesAccess.h"
#include "client/http/api/TarvelResourceClientAPI.h"
#include "client/http/api/TarvelServiceClientAPI.h"
#include "client/media/db_actions/FileActions.h"
#include "client/media/db_actions/WriteContentUpdates.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/text/PercentEncoding.h"
#include "foundation/base/text/Tags.h"
#include "foundation/base/text/Text.h"
#include "foundation/runtime/database/TarvelDB.h"

namespace tarvel::client {

namespace {

class TarvelResourceClientAPIRestrictedAddURLs
    : public TarvelResourceClientAPIPermitted<CLIENT_API_PERMISSION_ADD_URLS> {
public:
    using TarvelResourceClientAPIPermitted::TarvelResourceClientAPIPermitted;

protected:
    std::string GetNormalisedURL(const TarvelRequest& request) const {
        return Normalise(request.parsed_request_args.Get<std::string>("url"));
    }

    std::string Normalise(std::string url) const {
        if (url.empty()) throw BadRequestException("Given URL was empty!");
        if (!HasText(url, "://")) url = PercentDecode(url);  // some callers escape it twice
        try {
            return context_.domains.NormaliseURL(url);
        } catch (const URLClassException& e) {
            throw BadRequestException(e.what());
        }
    }
};

class TarvelResourceClientAPIRestrictedAddURLsGetURLInfo : public TarvelResourceClientAPIRestrictedAddURLs {
public:
    using TarvelResourceClientAPIRestrictedAddURLs::TarvelResourceClientAPIRestrictedAddURLs;
    ResponseContext ThreadDoGETJob(TarvelRequest& request) override {
        std::string url = GetNormalisedURL(request);
        auto [url_type, match_name, can_parse] = context_.domains.GetURLParseCapability(url);
        return AnswerJson(JsonMap{{"normalised_url", ToJson(url)},
                                  {"url_type", ToJson(url_type)},
                                  {"url_type_string", ToJson(url_type_string_lookup[url_type])},
                                  {"match_name", ToJson(match_name)},
                                  {"can_parse", can_parse}});
    }
};

class TarvelResourceClientAPIRestrictedAddURLsGetURLFiles : public TarvelResourceClientAPIRestrictedAddURLs {
public:
    using TarvelResourceClientAPIRestrictedAddURLs::TarvelResourceClientAPIRestrictedAddURLs;
    ResponseContext ThreadDoGETJob(TarvelRequest& request) override {
        std::string url = GetNormalisedURL(request);
        JsonList statuses;
        for (const auto& [status, hash, note] : context_.db.Read(action::url_statuses, url)) {
            statuses.push_back(JsonMap{{"status", ToJson(status)}, {"hash", ToJson(hash)}, {"note", ToJson(note)}});
        }
        return AnswerJson(JsonMap{{"normalised_url", ToJson(url)}, {"url_file_statuses", std::move(statuses)}});
    }
};

class TarvelResourceClientAPIRestrictedAddURLsImportURL : public TarvelResourceClientAPIRestrictedAddURLs {
public:
    using TarvelResourceClientAPIRestrictedAddURLs::TarvelResourceClientAPIRestrictedAddURLs;
    ResponseContext ThreadDoPOSTJob(TarvelRequest& request) override {
        const auto& arguments = request.parsed_request_args;
        PagesAccess::URLImport import{
            .url = arguments.Get<std::string>("url"),
            .destination_page_name = arguments.GetOptional<std::string>("destination_page_name"),
            .destination_page_key = arguments.GetOptional<Bytes>("destination_page_key"),
            .show_destination_page = arguments.GetValue<bool>("show_destination_page", false)};
        if (import.url.empty()) throw BadRequestException("Given URL was empty!");
        using NamesToTags = std::map<std::string, std::vector<std::string>>;
        if (const auto names_to_tags = arguments.GetOptional<NamesToTags>("service_names_to_tags")) {
            request.client_api_permissions->CheckPermission(CLIENT_API_PERMISSION_ADD_TAGS);
            for (const auto& [name, tags] : *names_to_tags) {
                const ServiceKey service_key = FindTagService(name);
                if (auto cleaned = CleanTags(tags); !cleaned.empty())
                    import.service_keys_to_tags[service_key] = std::move(cleaned);
            }
        }
        try {
            const auto result = GetPages().ImportURLFromAPI(import);
            return AnswerJson(
                JsonMap{{"human_result_text", ToJson(result.text)}, {"normalised_url", ToJson(result.normalised_url)}});
        } catch (const URLClassException& e) {
            throw BadRequestException(e.what());
        }
    }
};

class TarvelResourceClientAPIRestrictedAddURLsAssociateURL : public TarvelResourceClientAPIRestrictedAddURLs {
public:
    using TarvelResourceClientAPIRestrictedAddURLs::TarvelResourceClientAPIRestrictedAddURLs;
    ResponseContext ThreadDoPOSTJob(TarvelRequest& request) override {
        std::set<std::string> urls_to_add, urls_to_delete;
        for (const std::string& url : GetURLs(request, "url_to_add", "urls_to_add")) urls_to_add.insert(Normalise(url));
        for (const std::string& url : GetURLs(request, "url_to_delete", "urls_to_delete")) {
            urls_to_delete.insert(url);  // earlier versions stored URLs as they came
            try {
                urls_to_delete.insert(Normalise(url));
            } catch (const BadRequestException&) {
                // What is no URL can still be deleted.
            }
        }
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
        WriteContentUpdatesSynchronous(context_.db, {{COMBINED_LOCAL_FILE_SERVICE_KEY, std::move(updates)}});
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
    AddClientResource<TarvelResourceClientAPIRestrictedAddURLsGetURLInfo>("add_urls/get_url_info");
    AddClientResource<TarvelResourceClientAPIRestrictedAddURLsGetURLFiles>("add_urls/get_url_files");
    AddClientResource<TarvelResourceClientAPIRestrictedAddURLsImportURL>("add_urls/add_url");
    AddClientResource<TarvelResourceClientAPIRestrictedAddURLsAssociateURL>("add_urls/associate_url");
}

}  // namespace tarvel::client
