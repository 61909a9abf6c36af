#include "client/gui/widgets/predicates/ChoicePanels.h"

#include "client/core/services/ServicesManager.h"
#include "client/gui/widgets/controls/Choices.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/inputs/OptionsPanelMimes.h"
#include "client/gui/widgets/windows/GUIContext.h"

namespace tarvel::client {

PanelPredicateSystemHasAudio::PanelPredicateSystemHasAudio(wxWindow* parent, GUIContext&)
    : PanelPredicateSystem(parent, PREDICATE_TYPE_SYSTEM_HAS_AUDIO) {
    has_audio_ = new BetterRadioBox<bool>(this, {{"has audio", true}, {"does not have audio", false}}, wxVERTICAL);
    SetRow("system:", {has_audio_}, has_audio_);
}

PredicateValue PanelPredicateSystemHasAudio::GetInfo() const {
    return has_audio_->GetValue();
}

PanelPredicateSystemDuplicateKing::PanelPredicateSystemDuplicateKing(wxWindow* parent, GUIContext&)
    : PanelPredicateSystem(parent, PREDICATE_TYPE_SYSTEM_FILE_RELATIONSHIPS_KING) {
    is_king_ = new BetterRadioBox<bool>(
        this, {{"is the best quality file of its group", true}, {"is not the best quality file of its group", false}},
        wxVERTICAL);
    SetRow("system:", {is_king_}, is_king_);
}

PredicateValue PanelPredicateSystemDuplicateKing::GetInfo() const {
    return is_king_->GetValue();
}

PanelPredicateSystemFileService::PanelPredicateSystemFileService(wxWindow* parent, GUIContext& context)
    : PanelPredicateSystem(parent, PREDICATE_TYPE_SYSTEM_FILE_SERVICE) {
    Choices<ServiceKey> services;
    for (const KnownService& service :
         context.services().GetKnownServices({FILE_SERVICES.begin(), FILE_SERVICES.end()})) {
        services.emplace_back(service.name, service.key);
    }
    is_ = new BetterRadioBox<bool>(this, {{"is", true}, {"is not", false}}, wxVERTICAL);
    status_ = new BetterRadioBox<ContentStatus>(
        this, {{"currently in", CONTENT_STATUS_CURRENT}, {"pending to", CONTENT_STATUS_PENDING}}, wxVERTICAL);
    service_key_ = new BetterRadioBox<ServiceKey>(this, services, wxVERTICAL);
    SetRow("system:file service:", {is_, Gap(), status_, Gap(), service_key_}, is_);
}

PredicateValue PanelPredicateSystemFileService::GetInfo() const {
    return FileServiceTest{is_->GetValue(), status_->GetValue(), service_key_->GetValue()};
}

PanelPredicateSystemMime::PanelPredicateSystemMime(wxWindow* parent, GUIContext& context)
    : PanelPredicateSystem(parent, PREDICATE_TYPE_SYSTEM_MIME) {
    mimes_ = new OptionsPanelMimes(this, SEARCHABLE_MIMES);
    mimes_->SetValue(GetDefaults(context).mime);
    SetRow("system:filetype", {mimes_}, mimes_);
}

PredicateValue PanelPredicateSystemMime::GetInfo() const {
    return mimes_->GetValue();
}

void PanelPredicateSystemMime::WriteDefaults(Defaults& defaults) const {
    // The default also names types that have no tick box. Dropping them is not a change that the user made.
    std::vector<Mime> offered = defaults.mime;
    std::erase_if(offered, [](Mime mime) { return !Contains(SEARCHABLE_MIMES, mime); });
    if (!std::ranges::is_permutation(offered, mimes_->GetValue())) defaults.mime = mimes_->GetValue();
}

}  // namespace tarvel::client
