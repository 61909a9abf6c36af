#include "client/gui/manage/services/ReviewServicePanel.h"

#include <wx/settings.h>

#include "client/core/services/ServicesManager.h"
#include "client/gui/manage/services/ReviewClientAPIBox.h"
#include "client/gui/manage/services/ReviewContentBoxes.h"
#include "client/gui/manage/services/ReviewIPFSBox.h"
#include "client/gui/manage/services/ReviewLocalBooruBox.h"
#include "client/gui/manage/services/ReviewRemoteBoxes.h"
#include "client/gui/manage/services/ReviewRepositoryBox.h"

namespace tarvel::client {

ReviewServicePanel::ReviewServicePanel(wxWindow* parent, GUIContext& context, const ServicePtr& service)
    : wxPanel(parent), context_(context), service_key_(service->GetServiceKey()) {
    SetBackgroundColour(wxSystemSettings::GetColour(wxSYS_COLOUR_FRAMEBK));
}

void ReviewServicePanel::MakeBoxes() {
    if (GetSizer() || !context_.services().ServiceExists(service_key_)) return;
    const ServicePtr service = context_.services().GetService(service_key_);
    const ServiceType type = service->GetServiceType();
    BetterBoxSizer* column = Column();
    SetSizer(column);
    auto add = [&](ReviewServiceBox* box, bool grow = false) {
        AddToSizer(column, grow ? Grow(box) : box);
        box->Start();
    };

    add(new ReviewNameBox(this, context_, service));
    if (Contains(REMOTE_SERVICES, type)) add(new ReviewNetworkUseBox(this, context_, service));
    if (Contains(RESTRICTED_SERVICES, type)) add(new ReviewAccountBox(this, context_, service));
    if (Contains(FILE_SERVICES, type)) add(new ReviewFilesBox(this, context_, service));
    if (type == COMBINED_LOCAL_FILE) add(new ReviewCombinedLocalFilesBox(this, context_, service));
    if (type == LOCAL_FILE_TRASH_DOMAIN) add(new ReviewTrashBox(this, context_, service));
    if (Contains(TAG_SERVICES, type)) add(new ReviewTagsBox(this, context_, service));
    if (Contains(RATINGS_SERVICES, type)) add(new ReviewRatingsBox(this, context_, service));
    if (Contains(REPOSITORIES, type)) add(new ReviewRepositoryBox(this, context_, service));
    if (type == IPFS) add(new ReviewIPFSBox(this, context_, service), true);
    if (type == LOCAL_BOORU) add(new ReviewLocalBooruBox(this, context_, service), true);
    if (type == CLIENT_API_SERVICE) add(new ReviewClientAPIBox(this, context_, service), true);
    Layout();
}

}  // namespace tarvel::client
