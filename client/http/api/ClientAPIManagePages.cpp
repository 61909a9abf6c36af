#include <fmt/format.h>

#include "client/http/PagesAccess.h"
#include "client/http/api/TarvelResourceClientAPI.h"
#include "client/http/api/TarvelServiceClientAPI.h"
#include "foundation/base/Exceptions.h"

namespace tarvel::client {

namespace {

class TarvelResourceClientAPIRestrictedManagePages
    : public TarvelResourceClientAPIPermitted<CLIENT_API_PERMISSION_MANAGE_PAGES> {
public:
    using TarvelResourceClientAPIPermitted::TarvelResourceClientAPIPermitted;
};

class TarvelResourceClientAPIRestrictedManagePagesGetPages : public TarvelResourceClientAPIRestrictedManagePages {
public:
    using TarvelResourceClientAPIRestrictedManagePages::TarvelResourceClientAPIRestrictedManagePages;
    ResponseContext ThreadDoGETJob(TarvelRequest&) override {
        return AnswerJson(JsonMap{{"pages", GetPages().GetCurrentSessionPageAPIInfoDict()}});
    }
};

class TarvelResourceClientAPIRestrictedManagePagesGetPageInfo : public TarvelResourceClientAPIRestrictedManagePages {
public:
    using TarvelResourceClientAPIRestrictedManagePages::TarvelResourceClientAPIRestrictedManagePages;
    ResponseContext ThreadDoGETJob(TarvelRequest& request) override {
        const auto page_key = request.parsed_request_args.GetValue<Bytes>("page_key");
        const auto info =
            GetPages().GetPageAPIInfoDict(page_key, request.parsed_request_args.GetValue<bool>("simple", true));
        if (!info) throw NotFoundException(fmt::format("Did not find a page for \"{}\"!", page_key.ToHex()));
        return AnswerJson(JsonMap{{"page_info", *info}});
    }
};

class TarvelResourceClientAPIRestrictedManagePagesFocusPage : public TarvelResourceClientAPIRestrictedManagePages {
public:
    using TarvelResourceClientAPIRestrictedManagePages::TarvelResourceClientAPIRestrictedManagePages;
    ResponseContext ThreadDoPOSTJob(TarvelRequest& request) override {
        try {
            GetPages().ShowPage(request.parsed_request_args.GetValue<Bytes>("page_key"));
        } catch (const DataMissing& error) {
            throw NotFoundException(error.what());
        }
        return ResponseContext(200);
    }
};

}  // namespace

void TarvelServiceClientAPI::AddManagePagesPaths() {
    AddClientResource<TarvelResourceClientAPIRestrictedManagePagesGetPages>("manage_pages/get_pages");
    AddClientResource<TarvelResourceClientAPIRestrictedManagePagesGetPageInfo>("manage_pages/get_page_info");
    AddClientResource<TarvelResourceClientAPIRestrictedManagePagesFocusPage>("manage_pages/focus_page");
}

}  // namespace tarvel::client
