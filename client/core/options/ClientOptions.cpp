#include "client/core/options/ClientOptions.h"

#include <fmt/format.h>

#include "client/core/stored/Secrets.h"
#include "foundation/runtime/system/Paths.h"

namespace tarvel::client {

namespace {

// A proxy's address may hold a password, so these options are stored encrypted.
constexpr NoneableStringOption PROXY_OPTIONS[] = {"http_proxy", "https_proxy"};

// The stored form is the encrypted value, a space, and the address without "user:password@". So if the key is lost,
// only the password is, and requests do not silently bypass the proxy.
std::string ProtectProxy(const std::string& proxy) {
    std::string address = proxy;
    if (const size_t at = address.rfind('@'); at != std::string::npos) {
        const size_t scheme_end = address.find("://");
        const size_t start = scheme_end < at ? scheme_end + 3 : 0;
        address.erase(start, at + 1 - start);
    }
    return fmt::format("{} {}", ProtectSecret(proxy), address);
}

std::string RevealProxy(const std::string& stored) {
    if (!IsProtectedSecret(stored)) return stored;
    const size_t space = stored.find(' ');
    return RevealSecret(stored.substr(0, space)).value_or(stored.substr(space + 1));
}

uint64_t GetNewVersion() {
    static std::atomic<uint64_t> last_version{0};
    return ++last_version;
}

MediaViewerAction RestrictAction(Mime mime, MediaViewerAction action) {
    return CanShowMediaAs(mime, action) ? action : MEDIA_VIEWER_ACTION_SHOW_OPEN_EXTERNALLY_BUTTON;
}

}  // namespace

ClientOptions::ClientOptions() : values_(std::make_shared<OptionValues>()), version_(GetNewVersion()) {}

const OptionValues& ClientOptions::Read() const {
    struct LastRead {
        uint64_t version = 0;
        Ptr<OptionValues> values;
    };
    thread_local LastRead last;
    const uint64_t version = version_.load(std::memory_order_acquire);
    if (last.version != version) last = {version, values_.Load()};
    return *last.values;
}

template <class Act>
void ClientOptions::Change(const Act& act) {
    values_.Update([&act](const Ptr<OptionValues>& old) {
        auto values = std::make_shared<OptionValues>(*old);
        act(*values);
        return values;
    });
    version_.store(GetNewVersion(), std::memory_order_release);
}

void ClientOptions::SetBoolean(BooleanOption option, bool value) {
    Change([&](OptionValues& values) { values.booleans[option] = value; });
}

void ClientOptions::FlipBoolean(BooleanOption option) {
    Change([&](OptionValues& values) { values.booleans[option] = !values.booleans[option]; });
}

void ClientOptions::SetInteger(IntegerOption option, int64_t value) {
    Change([&](OptionValues& values) { values.integers[option] = value; });
}

void ClientOptions::SetNoneableInteger(NoneableIntegerOption option, std::optional<int64_t> value) {
    Change([&](OptionValues& values) { values.noneable_integers[option] = value; });
}

void ClientOptions::SetString(StringOption option, std::string value) {
    if (!value.empty()) Change([&](OptionValues& values) { values.strings[option] = value; });
}

void ClientOptions::SetNoneableString(NoneableStringOption option, std::optional<std::string> value) {
    Change([&](OptionValues& values) { values.noneable_strings[option] = value; });
}

void ClientOptions::SetStringList(StringListOption option, std::vector<std::string> value) {
    Change([&](OptionValues& values) { values.string_lists[option] = value; });
}

void ClientOptions::SetKey(KeyOption option, Bytes value) {
    Change([&](OptionValues& values) { values.keys[option] = value; });
}

void ClientOptions::SetKeyList(KeyListOption option, std::vector<Bytes> value) {
    Change([&](OptionValues& values) { values.key_lists[option] = value; });
}

// ---- looks

Colour ClientOptions::GetColour(ColourSlot slot) const {
    const OptionValues& values = Read();
    auto set = values.colours.find(values.strings["current_colourset"]);
    if (set == values.colours.end()) set = values.colours.find("default");
    return set->second.at(slot);
}

Colour ClientOptions::GetColour(ColourSlot slot, const std::string& colour_set) const {
    return Read().colours.at(colour_set).at(slot);
}

void ClientOptions::SetColour(ColourSlot slot, const std::string& colour_set, Colour colour) {
    Change([&](OptionValues& values) { values.colours.at(colour_set)[slot] = colour; });
}

std::vector<std::pair<FrameName, FrameLocation>> ClientOptions::GetFrameLocations() const {
    const OptionValues& values = Read();
    std::vector<std::pair<FrameName, FrameLocation>> locations;
    for (FrameName frame : FrameName::All()) locations.emplace_back(frame, values.frame_locations[frame]);
    return locations;
}

void ClientOptions::SetFrameLocation(FrameName frame, FrameLocation location) {
    Change([&](OptionValues& values) { values.frame_locations[frame] = location; });
}

void ClientOptions::SetTagSummaryGenerator(TagSummaryGeneratorName name, Ptr<TagSummaryGenerator> generator) {
    Change([&](OptionValues& values) { values.tag_summary_generators[name] = generator; });
}

// ---- viewing files

MediaViewOptions ClientOptions::GetMediaViewOptions(Mime mime) const {
    const auto& options = Read().media_view;
    auto found = options.find(mime);
    return found == options.end() ? *MediaViewOptions::GetDefault(APPLICATION_PDF) : found->second;
}

void ClientOptions::SetMediaViewOptions(Mime mime, MediaViewOptions options) {
    Change([&](OptionValues& values) { values.media_view[mime] = options; });
}

MediaViewerAction ClientOptions::GetMediaShowAction(Mime mime) const {
    return RestrictAction(mime, GetMediaViewOptions(mime).media_action);
}

MediaViewerAction ClientOptions::GetPreviewShowAction(Mime mime) const {
    return RestrictAction(mime, GetMediaViewOptions(mime).preview_action);
}

std::pair<ZoomQuality, ZoomQuality> ClientOptions::GetMediaZoomQuality(Mime mime) const {
    MediaZoomOptions zoom = GetMediaZoomOptions(mime);
    return {zoom.scale_up_quality, zoom.scale_down_quality};
}

void ClientOptions::SetMediaZooms(std::vector<double> zooms) {
    Change([&](OptionValues& values) { values.media_zooms = zooms; });
}

std::optional<std::string> ClientOptions::GetMimeLaunch(Mime mime) const {
    const auto& programs = Read().media_launch;
    auto found = programs.find(mime);
    return found == programs.end() ? std::nullopt : found->second;
}

void ClientOptions::SetMimeLaunch(Mime mime, std::optional<std::string> command_template) {
    Change([&](OptionValues& values) { values.media_launch[mime] = command_template; });
}

// ---- pages

void ClientOptions::SetDefaultSort(Ptr<MediaSort> sort) {
    Change([&](OptionValues& values) { values.default_sort = sort; });
}

void ClientOptions::SetFallbackSort(Ptr<MediaSort> sort) {
    Change([&](OptionValues& values) { values.fallback_sort = sort; });
}

void ClientOptions::SetDefaultCollect(Ptr<MediaCollect> collect) {
    Change([&](OptionValues& values) { values.default_collect = collect; });
}

std::set<std::string> ClientOptions::GetSuggestedTagsFavourites(const ServiceKey& service_key) const {
    const auto& favourites = Read().suggested_tags.favourites;
    auto found = favourites.find(service_key.ToHex());
    if (found == favourites.end()) return {};
    return {found->second.begin(), found->second.end()};
}

void ClientOptions::SetSuggestedTagsFavourites(const ServiceKey& service_key, const std::set<std::string>& tags) {
    Change([&](OptionValues& values) {
        values.suggested_tags.favourites[service_key.ToHex()].assign(tags.begin(), tags.end());
    });
}

// ---- importing, and judging duplicates

void ClientOptions::SetDefaultFileImportOptions(FileImportOptionsName name, Ptr<FileImportOptions> options) {
    Change([&](OptionValues& values) { values.file_import_options[name] = options; });
}

void ClientOptions::SetDefaultWatcherCheckerOptions(Ptr<CheckerOptions> options) {
    Change([&](OptionValues& values) { values.checker_options["default_thread_watcher_options"] = options; });
}

void ClientOptions::SetDefaultSubscriptionCheckerOptions(Ptr<CheckerOptions> options) {
    Change([&](OptionValues& values) { values.checker_options["default_subscription_checker_options"] = options; });
}

void ClientOptions::SetSimpleDownloaderFormulae(Ptr<SerialisableList> formulae) {
    Change([&](OptionValues& values) { values.simple_downloader_formulae = formulae; });
}

ClientOptions::Ptr<DuplicateActionOptions> ClientOptions::GetDuplicateActionOptions(DuplicateType type) const {
    const auto& options = Read().duplicate_action_options;
    auto found = options.find(type);
    return found == options.end() ? std::make_shared<DuplicateActionOptions>() : found->second;
}

void ClientOptions::SetDuplicateActionOptions(DuplicateType type, Ptr<DuplicateActionOptions> options) {
    Change([&](OptionValues& values) { values.duplicate_action_options[type] = options; });
}

// ---- storing

JsonValue ClientOptions::GetFormerFamily(const std::string& name) const {
    return Read().unknown.Get<JsonValue>(name, JsonValue());
}

JsonValue ClientOptions::GetSerialisableInfo() const {
    OptionValues values = Read();
    for (NoneableStringOption option : PROXY_OPTIONS) {
        std::optional<std::string>& proxy = values.noneable_strings[option];
        if (proxy) proxy = ProtectProxy(*proxy);
    }
    return values.ToDictionary().GetSerialisableTuple();
}

void ClientOptions::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    auto values = std::make_shared<OptionValues>();
    values->Merge(*CreateFromSerialisableTuple<SerialisableDictionary>(info));
    for (NoneableStringOption option : PROXY_OPTIONS) {
        std::optional<std::string>& proxy = values->noneable_strings[option];
        if (proxy) proxy = RevealProxy(*proxy);
    }
    values_.Store(std::move(values));
    version_.store(GetNewVersion(), std::memory_order_release);
}

std::pair<int, JsonValue> ClientOptions::UpdateSerialisableInfo(int version, JsonValue old_info) {
    auto stored = CreateFromSerialisableTuple<SerialisableDictionary>(old_info);
    switch (version) {
        case 1: {  // zooming was two flags; it is a rule for each case
            if (!stored->Has("media_view")) break;
            SerialisableDictionary updated;
            for (const auto& [key, value] : *stored->Get<SerialisableDictionary>("media_view")) {
                auto options = MediaViewOptions::GetDefault(key.As<Mime>());
                if (!options) continue;
                const auto old_options = value.As<JsonValue>();
                options->media_action = FromJson<MediaViewerAction>(At(old_options, 0));
                options->preview_action = FromJson<MediaViewerAction>(At(old_options, 1));
                updated.Set(key, *options);
            }
            stored->Set("media_view", std::make_shared<SerialisableDictionary>(updated));
            break;
        }
        case 2: {  // paths moved with the database's folder only by chance
            auto update = [](const JsonValue& path) -> JsonValue {
                if (path.is_null()) return nullptr;
                return ToJson(ConvertAbsPathToPortablePath(
                    ConvertPortablePathToAbsPath(AsText(path), GetInstallation().base_dir)));
            };
            if (stored->Has("client_files_locations_ideal_weights")) {
                auto locations = stored->Get<JsonValue>("client_files_locations_ideal_weights");
                JsonList updated;
                for (const JsonValue& location : AsList(locations)) {
                    updated.push_back(ToJsonList(update(At(location, 0)), At(location, 1)));
                }
                stored->Set("client_files_locations_ideal_weights", JsonValue(std::move(updated)));
            }
            for (const char* name : {"client_files_locations_resized_thumbnail_override",
                                     "client_files_locations_full_size_thumbnail_override"}) {
                if (stored->Has(name)) stored->Set(name, update(stored->Get<JsonValue>(name)));
            }
            break;
        }
        default:
            return Serialisable::UpdateSerialisableInfo(version, std::move(old_info));
    }
    return {version + 1, stored->GetSerialisableTuple()};
}

}  // namespace tarvel::client
