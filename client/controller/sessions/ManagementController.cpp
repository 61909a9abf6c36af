#include "client/controller/sessions/ManagementController.h"

#include <fmt/format.h>

#include "client/controller/sessions/OldManagementControllers.h"
#include "client/core/options/MediaSort.h"
#include "client/core/services/KnownServices.h"
#include "client/downloader/importers/PageImporter.h"

namespace tarvel::client {

namespace {

// Null for a type without an importer.
const char* GetImporterName(std::optional<ManagementType> type) {
    switch (type.value_or(MANAGEMENT_TYPE_DUMPER)) {
        case MANAGEMENT_TYPE_IMPORT_HDD:
            return "hdd_import";
        case MANAGEMENT_TYPE_IMPORT_SIMPLE_DOWNLOADER:
            return "simple_downloader_import";
        case MANAGEMENT_TYPE_IMPORT_MULTIPLE_GALLERY:
            return "multiple_gallery_import";
        case MANAGEMENT_TYPE_IMPORT_MULTIPLE_WATCHER:
            return "multiple_watcher_import";
        case MANAGEMENT_TYPE_IMPORT_URLS:
            return "urls_import";
        default:
            return nullptr;
    }
}

}  // namespace

std::string RemoveUserPrefix(std::string_view page_name) {
    constexpr std::string_view PREFIX = "[USER]";
    if (page_name.starts_with(PREFIX) && page_name.size() > PREFIX.size()) page_name.remove_prefix(PREFIX.size());
    return std::string(page_name);
}

ManagementController::ManagementController(std::string page_name) {
    state_.page_name = std::move(page_name);
}

std::string ManagementController::GetPageName() const {
    Lock lock(lock_);
    return state_.page_name;
}

void ManagementController::SetPageName(std::string name) {
    Lock lock(lock_);
    state_.page_name = std::move(name);
}

std::optional<ManagementType> ManagementController::GetType() const {
    Lock lock(lock_);
    return state_.type;
}

void ManagementController::SetType(ManagementType type) {
    Lock lock(lock_);
    state_.type = type;
    state_.serialisables["media_sort"] = std::make_shared<MediaSort>();
}

Bytes ManagementController::GetKey(const std::string& name) const {
    Lock lock(lock_);
    auto found = state_.keys.find(name);
    if (found == state_.keys.end()) throw DataMissing(fmt::format("This page has no key \"{}\"!", name));
    return found->second;
}

void ManagementController::SetKey(const std::string& name, Bytes key) {
    Lock lock(lock_);
    state_.keys[name] = std::move(key);
}

SerialisableItem ManagementController::GetItem(const std::string& name) const {
    Lock lock(lock_);
    if (state_.simples.contains(name)) return SerialisableItem(state_.simples.at(name));
    if (state_.serialisables.contains(name)) return SerialisableItem(state_.serialisables.at(name));
    throw DataMissing(fmt::format("This page has no variable \"{}\"!", name));
}

void ManagementController::SetSimple(const std::string& name, JsonValue value) {
    Lock lock(lock_);
    state_.simples[name] = std::move(value);
}

void ManagementController::SetSerialisable(const std::string& name, SerialisablePtr object) {
    Lock lock(lock_);
    state_.serialisables[name].swap(object);
}

bool ManagementController::HasVariable(const std::string& name) const {
    Lock lock(lock_);
    return state_.simples.contains(name) || state_.serialisables.contains(name);
}

bool ManagementController::IsImporter() const {
    return GetImporterName(GetType()) != nullptr;
}

std::pair<int64_t, int64_t> ManagementController::GetValueRange() const {
    const auto importer = std::dynamic_pointer_cast<PageImporter>(FindImporter().second);
    return importer ? importer->GetValueRange() : std::pair<int64_t, int64_t>(0, 0);
}

JsonMap ManagementController::GetAPIInfoDict(bool simple) const {
    const auto [name, object] = FindImporter();
    JsonMap info;
    if (auto importer = std::dynamic_pointer_cast<PageImporter>(object)) info[name] = importer->GetAPIInfoDict(simple);
    return info;
}

std::pair<std::string, SerialisablePtr> ManagementController::FindImporter() const {
    Lock lock(lock_);
    const char* name = GetImporterName(state_.type);
    if (!name || !state_.serialisables.contains(name)) return {};
    return {name, state_.serialisables.at(name)};
}

JsonValue ManagementController::GetSerialisableInfo() const {
    State state;
    {
        Lock lock(lock_);
        state = state_;
    }
    JsonList info;
    info.emplace_back(state.page_name);
    info.push_back(ToJson(state.type));
    info.push_back(ToJson(state.keys));
    info.push_back(ToJson(state.simples));
    info.push_back(ToJson(state.serialisables));
    return info;
}

void ManagementController::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    State state;
    ReadJsonList(info, state.page_name, state.type, state.keys, state.simples, state.serialisables);
    state.serialisables.try_emplace("media_sort", std::make_shared<MediaSort>());
    Bytes& file_service = state.keys.try_emplace("file_service", COMBINED_LOCAL_FILE_SERVICE_KEY).first->second;
    if (auto services = GetServicesOfStoredObjects(); services && !services->FindKnownService(file_service)) {
        file_service = COMBINED_LOCAL_FILE_SERVICE_KEY;
    }
    Lock lock(lock_);
    state_ = std::move(state);
}

std::pair<int, JsonValue> ManagementController::UpdateSerialisableInfo(int version, JsonValue old_info) {
    return {version + 1, UpdateManagementControllerInfo(version, std::move(old_info))};
}

}  // namespace tarvel::client
