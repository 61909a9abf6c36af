#include "client/gui/widgets/inputs/ChoiceSort.h"

#include "client/controller/sessions/ManagementController.h"
#include "client/core/options/ClientOptions.h"
#include "client/core/options/LegacyOptions.h"
#include "client/core/services/ServicesManager.h"
#include "client/gui/widgets/controls/Choices.h"
#include "client/media/lists/PageTopics.h"
#include "foundation/base/StableSort.h"

namespace tarvel::client {

namespace {

Choices<MediaSort::Type> GetTypeChoices(GUIContext& context) {
    Choices<MediaSort::Type> choices;
    for (const MediaSort::Type& type : GetSortTypeChoices(*context.legacy_options().Load(), context.services()))
        choices.emplace_back(MediaSort(type).GetSortTypeString(context.services()), type);
    StableSort(choices, [](const auto& a, const auto& b) { return a.first < b.first; });
    return choices;
}

}  // namespace

ChoiceSort::ChoiceSort(wxWindow* parent, GUIContext& context,
                       std::shared_ptr<ManagementController> management_controller)
    : wxPanel(parent), context_(context), management_controller_(std::move(management_controller)) {
    type_ = new BetterChoice<MediaSort::Type>(this, GetTypeChoices(context));
    type_->AllowNarrow(management_controller_ ? 10 : 30);
    type_->OnChange([this] {
        UpdateAscLabels(std::nullopt);
        UserChoseSort();
    });

    order_ = new BetterChoice<SortOrder>(this);
    order_->AllowNarrow(17);
    order_->OnChange([this] { UserChoseSort(); });

    SetSizer(Row({Grow(type_), order_}));
    UpdateAscLabels(SORT_ASC);

    if (!management_controller_) return;
    if (management_controller_->HasVariable("media_sort"))
        SetSort(*management_controller_->GetVariable<MediaSort>("media_sort"));

    // The sort is queued behind the collect, so the page sorts the collections that it has just made.
    tasks_.Subscribe(topic::collect_media, [this](const Bytes& page_key, const std::optional<MediaCollect>&) {
        if (IsOurPage(page_key)) BroadcastSort();
    });
    tasks_.Subscribe(topic::do_page_sort, [this](const Bytes& page_key) {
        if (IsOurPage(page_key)) BroadcastSort();
    });
}

MediaSort ChoiceSort::GetSort() const {
    return MediaSort(type_->GetValue(), order_->GetValue());
}

void ChoiceSort::SetSort(const MediaSort& sort) {
    const bool offered = type_->SetValue(sort.GetType());
    if (!offered) type_->SetValue(SORT_FILES_BY_FILESIZE);
    UpdateAscLabels(offered && sort.IsDescending() ? SORT_DESC : SORT_ASC);
}

void ChoiceSort::BroadcastSort() {
    if (!management_controller_) return;
    const MediaSort sort = GetSort();
    management_controller_->SetVariable("media_sort", std::make_shared<MediaSort>(sort));
    context_.publisher().pub(topic::sort_media, management_controller_->GetKey("page"), sort);
}

bool ChoiceSort::IsOurPage(const Bytes& page_key) const {
    return page_key == management_controller_->GetKey("page");
}

void ChoiceSort::UpdateAscLabels(std::optional<SortOrder> order) {
    const MediaSort sort(type_->GetValue());
    if (sort.CanAsc()) {
        const MediaSort::AscStrings strings = sort.GetSortAscStrings();
        order_->SetChoices({{strings.ascending, SORT_ASC}, {strings.descending, SORT_DESC}});
        order_->SetValue(order.value_or(strings.default_order));
    } else {
        order_->SetChoices({{"", SORT_ASC}, {"", SORT_DESC}});
    }
    order_->Enable(sort.CanAsc());
}

void ChoiceSort::UserChoseSort() {
    if (management_controller_ && context_.options().GetBoolean("save_page_sort_on_change"))
        context_.options().SetDefaultSort(std::make_shared<MediaSort>(GetSort()));
    BroadcastSort();
}

}  // namespace tarvel::client
