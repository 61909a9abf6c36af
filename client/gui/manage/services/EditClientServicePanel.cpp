#include "client/gui/manage/services/EditClientServicePanel.h"

#include "client/gui/manage/services/ConnectionBoxes.h"
#include "client/gui/manage/services/ServiceSettingsBoxes.h"
#include "client/gui/widgets/controls/Kit.h"

namespace tarvel::client {

EditClientServicePanel::EditClientServicePanel(wxWindow* parent, GUIContext& context, const Service& service)
    : EditPanel(parent),
      service_key_(service.GetServiceKey()),
      service_type_(service.GetServiceType()),
      settings_(std::get<ServiceDictionaryPtr>(service.ToTuple())) {
    auto* name_box = new StaticBox(this, "name");
    name_ = new TextCtrl(name_box, service.GetName());
    SetMinSizeInCharacters(name_, 40);
    name_box->Add(name_);
    BetterBoxSizer* column = Column({name_box});
    auto add = [&]<class Box>(Box* box, bool grow = false) {
        boxes_.push_back(box);
        AddToSizer(column, grow ? Grow(box) : box);
        return box;
    };

    if (Contains(REMOTE_SERVICES, service_type_)) {
        auto* address = add(new NetworkConnectionBox(this, context, service_key_, service_type_, *settings_));
        if (Contains(RESTRICTED_SERVICES, service_type_)) {
            add(new TarvelNetworkBox(this, *address, service_type_, *settings_));
        }
    }
    if (Contains(TAG_SERVICES, service_type_)) {
        auto* box = new StaticBox(this, "tags");
        box->Add(
            new BetterStaticText(box, "This is a tag service. There are no additional options for it at present."));
        AddToSizer(column, box);
    }
    if (service_type_ == LOCAL_BOORU || service_type_ == CLIENT_API_SERVICE) {
        add(new LocalServerBox(this, service_type_, *settings_), true);
    }
    if (Contains(RATINGS_SERVICES, service_type_)) add(new RatingsBox(this, *settings_));
    if (service_type_ == LOCAL_RATING_NUMERICAL) add(new NumericalRatingsBox(this, *settings_));
    if (service_type_ == IPFS) add(new IPFSSettingsBox(this, context, *settings_, [this] { return GetValue(); }), true);

    SetSizer(column);
    name_->SelectAll();
    SetFocusLater(name_);
}

ServicePtr EditClientServicePanel::GetValue() {
    if (name_->GetText().empty()) throw VetoException("Please enter a name!");
    SerialisableDictionary settings = *settings_;
    for (ServiceSettingsBox* box : boxes_) box->WriteSettings(settings);
    return GenerateService(service_key_, service_type_, name_->GetText(), settings);
}

std::string EditClientServicePanel::DescribeValue() {
    const ServicePtr service = GetValue();
    return service->GetName() + service->GetSerialisableDictionary()->DumpToString();
}

}  // namespace tarvel::client
