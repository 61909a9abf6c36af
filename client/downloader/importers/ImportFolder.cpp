#include "client/downloader/importers/ImportFolder.h"

#include "client/core/db_actions/StoredObjectActions.h"
#include "client/core/import_options/FileImportOptions.h"
#include "client/core/import_options/TagImportOptions.h"
#include "client/core/options/ClientOptions.h"
#include "client/downloader/importers/ImportFolderRun.h"
#include "foundation/base/ReportErrors.h"
#include "foundation/base/text/UndecodableBytes.h"
#include "foundation/runtime/database/TarvelDB.h"

namespace tarvel::client {

ImportFolder::Settings::Settings()
    : file_import_options(GetImportOptions().GetDefaultFileImportOptions("quiet")),
      tag_import_options(std::make_shared<TagImportOptions>()) {
    for (ImportStatus status : ACTIONABLE_STATUSES) actions[status] = IMPORT_FOLDER_IGNORE;
}

ImportFolder::ImportFolder(std::string name, std::filesystem::path path) : Serialisable(std::move(name)) {
    settings_.path = std::move(path);
}

ImportFolder::Settings ImportFolder::ToTuple() const {
    Settings settings = settings_;
    settings.name = name_;
    return settings;
}

void ImportFolder::SetTuple(Settings settings) {
    if (settings.path != settings_.path) {
        file_seed_cache_ = std::make_shared<FileSeedCache>();
        last_checked_ = 0;
    }
    if (!std::ranges::is_permutation(settings.mimes, settings_.mimes)) {
        file_seed_cache_->RemoveFileSeedsByStatus({STATUS_VETOED});
    }
    name_ = std::exchange(settings.name, {});
    settings_ = std::move(settings);
}

// New files may come at any time, also while the folder is paused, which an error does.
Claims ImportFolder::GetClaims() const {
    const auto make_claim = [this](const std::filesystem::path& path, const char* use) {
        return Claim{.owner = fmt::format("\"{}\" of the import folder \"{}\"", path.string(), name_),
                     .use = use,
                     .path = path,
                     .suffers_from = Deletes::OTHERS};
    };
    Claims claims = {make_claim(settings_.path, "set an import path")};
    const auto purge = settings_.actions.find(STATUS_DELETED);
    const bool purges = purge != settings_.actions.end() && purge->second == IMPORT_FOLDER_DELETE;
    claims[0].deletes = purges ? Deletes::PURGED : Deletes::IMPORTED;
    for (const auto& [status, location] : settings_.action_locations) {
        const auto action = settings_.actions.find(status);
        if (action != settings_.actions.end() && action->second == IMPORT_FOLDER_MOVE)
            claims.push_back(make_claim(location, "move files to a folder"));
    }
    return claims;
}

void ImportFolder::CheckNow() {
    settings_.paused = false;
    settings_.check_now = true;
}

void ImportFolder::DoWork() {
    ImportFolderRun(*this).Run();
}

JsonValue ImportFolder::GetSerialisableInfo() const {
    const Settings& s = settings_;
    std::map<ServiceKey, JsonValue> tagging;
    for (const auto& [key, options] : s.tag_service_keys_to_filename_tagging_options) {
        tagging[key] = options.GetSerialisableTuple();
    }
    std::map<ImportStatus, std::string> locations;
    for (const auto& [status, path] : s.action_locations) locations[status] = EscapeUndecodableBytes(path.string());
    return ToStoredFields(EscapeUndecodableBytes(s.path.string()), s.mimes, s.file_import_options, s.tag_import_options,
                          tagging, s.actions, locations, s.period, s.check_regularly, file_seed_cache_, last_checked_,
                          s.paused, s.check_now, s.show_working_popup, s.publish_files_to_popup_button,
                          s.publish_files_to_page);
}

void ImportFolder::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    Settings s;
    std::string path;
    std::map<ServiceKey, std::shared_ptr<FilenameTaggingOptions>> tagging;
    std::map<ImportStatus, std::string> locations;
    ReadJsonList(info, path, s.mimes, s.file_import_options, s.tag_import_options, tagging, s.actions, locations,
                 s.period, s.check_regularly, file_seed_cache_, last_checked_, s.paused, s.check_now,
                 s.show_working_popup, s.publish_files_to_popup_button, s.publish_files_to_page);
    s.path = RestoreUndecodableBytes(path);
    for (const auto& [key, options] : tagging) s.tag_service_keys_to_filename_tagging_options[key] = *options;
    for (const auto& [status, location] : locations) s.action_locations[status] = RestoreUndecodableBytes(location);
    for (ImportStatus status : ACTIONABLE_STATUSES) s.actions.try_emplace(status, IMPORT_FOLDER_IGNORE);
    settings_ = std::move(s);
}

// Version 1: path, MIME types, file import options, actions, action locations, period, open popup, tag, file queue,
// last checked, paused.
std::pair<int, JsonValue> ImportFolder::UpdateSerialisableInfo(int version, JsonValue old_info) {
    StoredFields fields(std::move(old_info));
    switch (version) {
        case 1:
            fields.Erase(7);
            fields.Insert(3, TagImportOptions().GetSerialisableTuple());
            break;
        case 2:
            fields.Insert(4, JsonList());  // the services that get tags from text files
            break;
        case 3:
            fields.Append(false);  // check now
            break;
        case 4: {
            FilenameTaggingOptions options;
            options.load_from_neighbouring_txt_files = true;
            JsonList tagging;
            for (const JsonValue& key : AsList(fields[4])) {
                tagging.push_back(ToJsonList(key, options.GetSerialisableTuple()));
            }
            fields[4] = std::move(tagging);
            break;
        }
        case 5: {
            const bool check_regularly = !FromJson<bool>(fields[11]);
            JsonValue open_popup = std::exchange(fields[8], check_regularly);
            fields.Append(true);
            fields.Append(std::move(open_popup));
            fields.Append(false);
            break;
        }
        default:
            return SerialisableBase::UpdateSerialisableInfo(version, {});
    }
    return fields.AsVersion(version + 1);
}

}  // namespace tarvel::client
