#pragma once

#include "client/downloader/domains/CookieJar.h"
#include "client/gui/manage/network/CookiesReviewPanel.h"
#include "client/gui/widgets/lists/BetterListCtrl.h"

namespace tarvel::client {

// Lists and edits the cookies of one session. Changes take effect at once.
class ReviewNetworkSessionPanel final : public CookiesReviewPanel {
public:
    ReviewNetworkSessionPanel(wxWindow* parent, GUIContext& context, const NetworkContext& network_context);

    static std::tuple<std::string, std::string, std::string> GetCookieKey(const Cookie& cookie) {
        return {cookie.domain, cookie.path, cookie.name};
    }

private:
    void RefreshList() override;
    void Add();
    void Edit(const std::vector<Cookie>& cookies);
    void DeleteSelected();

    const NetworkContext network_context_;
    BetterListCtrl<Cookie, GetCookieKey>* list_;
};

}  // namespace tarvel::client
