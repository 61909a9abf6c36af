#include "client/gui/manage/options/shortcuts/EditShortcutAndCommandPanel.h"

#include <fmt/format.h>

#include "client/core/display/Ratings.h"
#include "client/core/services/ServicesManager.h"
#include "client/gui/manage/options/shortcuts/ShortcutPanel.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/questions/Questions.h"
#include "client/gui/widgets/tags/AutoCompleteDropdownTagsWrite.h"
#include "client/gui/widgets/windows/GUIContext.h"

namespace tarvel::client {
namespace {

std::set<std::string_view> GetSimpleActions(std::string_view set_name) {
    for (const auto& [name, actions] : simple_shortcut_name_to_action_lookup) {
        if (name == set_name) return {actions.begin(), actions.end()};
    }
    return {CUSTOM_SET_ACTIONS.begin(), CUSTOM_SET_ACTIONS.end()};
}

// Older sets hold a like as true and a dislike as false.
std::optional<double> ReadRating(const JsonValue& value) {
    if (value.is_bool()) return value.get_bool() ? 1.0 : 0.0;
    return value.is_number() ? std::optional(FromJson<double>(value)) : std::nullopt;
}

}  // namespace

EditShortcutAndCommandPanel::EditShortcutAndCommandPanel(wxWindow* parent, GUIContext& context,
                                                         const ShortcutAndCommand& value, std::string_view set_name)
    : EditPanel(parent), context_(context) {
    auto* shortcut_box = new StaticBox(this, "shortcut");
    shortcut_ = new ShortcutPanel(shortcut_box, value.first);
    shortcut_box->Add(shortcut_);

    wxWindow* simple_box = MakeSimpleBox(set_name);
    wxWindow* content_box = MakeContentBox();
    wxWindow* increment_box = MakeIncrementBox();
    SetSizer(Row({{Row({shortcut_box, new BetterStaticText(this, "→")}), FLAGS_NONE},
                  Grow(Column({simple_box, content_box, increment_box}))}));

    SetKind(Kind::SIMPLE);
    if (Contains(SHORTCUTS_RESERVED_NAMES, set_name) && set_name != "media") {
        for (wxWindow* window : {kind_buttons_[Kind::SIMPLE], content_box, increment_box}) window->Hide();
        if (auto* action = std::get_if<std::string>(&value.second.GetData())) simple_action_->SetValue(*action);
    } else {
        ShowCommand(value.second);
    }
}

// ---- the boxes

wxWindow* EditShortcutAndCommandPanel::MakeSimpleBox(std::string_view set_name) {
    auto* box = new StaticBox(this, "simple actions");
    simple_action_ = new BetterChoice<std::string>(box);
    for (std::string_view action : GetSimpleActions(set_name)) simple_action_->Append(action, std::string(action));
    box->Add(Row({Grow(simple_action_), MakeKindButton(box, Kind::SIMPLE)}));
    return box;
}

wxWindow* EditShortcutAndCommandPanel::MakeContentBox() {
    auto* box = new StaticBox(this, "content actions");
    set_or_flip_ = new BetterChoice<ContentUpdateAction>(
        box, {{"set", CONTENT_UPDATE_SET}, {"flip on and off", CONTENT_UPDATE_FLIP}});
    box->Add({set_or_flip_, MakeTagBox(box), MakeLikeBox(box), MakeNumericalBox(box)});
    return box;
}

wxWindow* EditShortcutAndCommandPanel::MakeTagBox(wxWindow* parent) {
    auto* box = new StaticBox(parent, "tag service actions");
    tag_service_ = MakeServiceChoice(box, {LOCAL_TAG, TAG_REPOSITORY});
    tag_ = new TextCtrl(box, "", wxTE_READONLY);
    const auto take_first = [this](const std::set<std::string>& tags) {
        if (tags.empty()) return;
        tag_->SetText(*tags.begin());
        tag_is_newer_ = kind_ != Kind::TAG;
    };
    auto* input =
        new AutoCompleteDropdownTagsWrite(box, context_, take_first, LOCAL_FILE_SERVICE_KEY, COMBINED_TAG_SERVICE_KEY);
    box->Add(Row({Grow(Column({tag_service_, tag_})), Grow(input), MakeKindButton(box, Kind::TAG)}));
    return box;
}

wxWindow* EditShortcutAndCommandPanel::MakeLikeBox(wxWindow* parent) {
    auto* box = new StaticBox(parent, "like/dislike ratings service actions");
    like_service_ = MakeServiceChoice(box, {LOCAL_RATING_LIKE});
    like_ = new BetterRadioBox<std::optional<double>>(
        box, {{"like", 1.0}, {"dislike", 0.0}, {"remove rating", std::nullopt}});
    box->Add(Row({Grow(like_service_), like_, MakeKindButton(box, Kind::LIKE)}));
    return box;
}

wxWindow* EditShortcutAndCommandPanel::MakeNumericalBox(wxWindow* parent) {
    auto* box = new StaticBox(parent, "numerical ratings service actions");
    numerical_service_ = MakeServiceChoice(box, {LOCAL_RATING_NUMERICAL});
    numerical_service_->OnChange([this] { UpdateSliderRange(); });
    stars_ = new wxSlider(box, wxID_ANY, 0, 0, 5, wxDefaultPosition, wxDefaultSize, wxSL_AUTOTICKS | wxSL_LABELS);
    SetMinSizeInCharacters(stars_, 20);
    remove_rating_ = new CheckBox(box, "remove rating");
    box->Add(Row({Grow(Column({Stretch(), numerical_service_, Stretch()})), stars_, remove_rating_,
                  MakeKindButton(box, Kind::NUMERICAL)}));
    UpdateSliderRange();
    return box;
}

wxWindow* EditShortcutAndCommandPanel::MakeIncrementBox() {
    auto* box = new StaticBox(this, "numerical ratings increment/decrement service actions");
    increment_service_ = MakeServiceChoice(box, {LOCAL_RATING_NUMERICAL});
    increment_action_ = new BetterChoice<ContentUpdateAction>(box);
    for (ContentUpdateAction action : {CONTENT_UPDATE_INCREMENT, CONTENT_UPDATE_DECREMENT})
        increment_action_->Append(content_update_string_lookup[action], action);
    box->Add(Row({Grow(increment_service_), increment_action_, MakeKindButton(box, Kind::INCREMENT)}));
    return box;
}

EditShortcutAndCommandPanel::ServiceChoice* EditShortcutAndCommandPanel::MakeServiceChoice(
    wxWindow* parent, const std::vector<ServiceType>& types) {
    auto* choice = new ServiceChoice(parent);
    for (const KnownService& service : context_.services().GetKnownServices(types))
        choice->Append(service.name, service.key);
    return choice;
}

wxWindow* EditShortcutAndCommandPanel::MakeKindButton(wxWindow* parent, Kind kind) {
    return kind_buttons_[kind] = new BetterButton(parent, "set command", [this, kind] { SetKind(kind); });
}

// ---- the command

void EditShortcutAndCommandPanel::ShowCommand(const ApplicationCommand& command) {
    const auto* content = std::get_if<ApplicationCommand::Content>(&command.GetData());
    if (!content) {
        simple_action_->SetValue(std::get<std::string>(command.GetData()));
        return;
    }

    set_or_flip_->SetValue(content->action);
    const std::optional<double> rating = ReadRating(content->value);
    if (tag_service_->SetValue(content->service_key)) {
        if (content->value.is_string()) tag_->SetText(FromJson<std::string>(content->value));
        SetKind(Kind::TAG);
    } else if (like_service_->SetValue(content->service_key)) {
        like_->SetValue(rating);
        SetKind(Kind::LIKE);
    } else if (increment_action_->SetValue(content->action)) {
        if (increment_service_->SetValue(content->service_key)) SetKind(Kind::INCREMENT);
    } else if (numerical_service_->SetValue(content->service_key)) {
        UpdateSliderRange();
        const KnownService service = GetRatingService(*numerical_service_);
        remove_rating_->SetValue(!rating);
        if (rating) stars_->SetValue(GetNumStarsOn(*rating, service.num_stars, service.allow_zero));
        SetKind(Kind::NUMERICAL);
    }
}

void EditShortcutAndCommandPanel::SetKind(Kind kind) {
    kind_ = kind;
    tag_is_newer_ = false;
    for (const auto& [button_kind, button] : kind_buttons_) button->Enable(button_kind != kind);
}

void EditShortcutAndCommandPanel::UpdateSliderRange() {
    const auto key = numerical_service_->FindValue();
    const auto service = key ? context_.services().FindKnownService(*key) : std::nullopt;
    const int lowest = service && !service->allow_zero ? 1 : 0;
    const bool has_range = service && service->num_stars > lowest;
    stars_->Enable(has_range);
    if (has_range) return stars_->SetRange(lowest, service->num_stars);
    stars_->SetRange(0, 1);  // a slider needs two positions
    stars_->SetValue(1);
}

KnownService EditShortcutAndCommandPanel::GetRatingService(const ServiceChoice& choice) const {
    const auto key = choice.FindValue();
    const auto service = key ? context_.services().FindKnownService(*key) : std::nullopt;
    if (!service) throw VetoException("Please select a rating service!");
    return *service;
}

ApplicationCommand::Data EditShortcutAndCommandPanel::GetCommandData() const {
    using Content = ApplicationCommand::Content;
    const ContentUpdateAction action = set_or_flip_->GetValue();
    switch (kind_) {
        case Kind::TAG:
            if (!tag_service_->FindValue()) throw VetoException("Please select a tag service!");
            if (tag_->GetText().empty()) throw VetoException("Please enter a tag!");
            return Content{tag_service_->GetValue(), CONTENT_TYPE_MAPPINGS, action, ToJson(tag_->GetText())};
        case Kind::LIKE:
            return Content{GetRatingService(*like_service_).key, CONTENT_TYPE_RATINGS, action,
                           ToJson(like_->GetValue())};
        case Kind::NUMERICAL: {
            const KnownService service = GetRatingService(*numerical_service_);
            std::optional<double> rating;
            if (!remove_rating_->GetValue())
                rating = GetRatingFromStars(stars_->GetValue(), service.num_stars, service.allow_zero);
            return Content{service.key, CONTENT_TYPE_RATINGS, action, ToJson(rating)};
        }
        case Kind::INCREMENT:
            return Content{GetRatingService(*increment_service_).key, CONTENT_TYPE_RATINGS,
                           increment_action_->GetValue(), ToJson(1)};
        case Kind::SIMPLE:
            break;
    }
    if (!simple_action_->FindValue()) throw VetoException("Please select an action!");
    return simple_action_->GetValue();
}

void EditShortcutAndCommandPanel::CheckTagIsUsed() {
    if (!tag_is_newer_) return;
    const std::string other = ApplicationCommand(GetCommandData()).ToString(context_.services());
    const auto kind = GetYesYesNo<Kind>(
        this,
        fmt::format("You have entered the tag \"{}\", but not pressed \"set command\" beside it. Which command shall "
                    "the shortcut have?",
                    tag_->GetText()),
        {{"the tag", Kind::TAG}, {other, kind_}}, "go back");
    if (!kind) throw VetoException();
    SetKind(*kind);
}

ShortcutAndCommand EditShortcutAndCommandPanel::GetValue() {
    CheckTagIsUsed();
    return {shortcut_->GetValue(), ApplicationCommand(GetCommandData())};
}

std::string EditShortcutAndCommandPanel::DescribeValue() {
    return shortcut_->GetValue().DumpToString() + ApplicationCommand(GetCommandData()).DumpToString() +
           (tag_is_newer_ ? tag_->GetText() : "");
}

}  // namespace tarvel::client
