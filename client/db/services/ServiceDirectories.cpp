#include "client/db/services/ServiceDirectories.h"

#include <algorithm>

#include <fmt/format.h>

#include "foundation/base/Exceptions.h"
#include "foundation/runtime/database/DatabaseTables.h"

namespace tarvel::client {

void ServiceDirectories::ServeActions(ActionHandlers& actions) {
    actions.Serve(action::service_filenames, &ServiceDirectories::GetFilenames, this);
    actions.Serve(action::service_directories, &ServiceDirectories::GetDirectories, this);
    actions.Serve(action::service_directory, &ServiceDirectories::GetDirectoryFiles, this);
}

// ---- names of files

void ServiceDirectories::SetServiceFilename(ServiceId service_id, HashId hash_id, const std::string& filename) {
    db_.Execute("REPLACE INTO service_filenames (service_id, hash_id, filename) VALUES (?, ?, ?);", service_id, hash_id,
                filename);
}

std::string ServiceDirectories::GetServiceFilename(ServiceId service_id, HashId hash_id) {
    auto filename = db_.QueryOne<std::string>(
        "SELECT filename FROM service_filenames WHERE service_id = ? AND hash_id = ?;", service_id, hash_id);
    if (!filename) throw DataMissing("Service filename not found!");
    return *filename;
}

std::vector<std::string> ServiceDirectories::GetFilenames(const ServiceKey& service_key, const std::set<Hash>& hashes) {
    std::vector<std::string> filenames = db_.SelectFromList<std::string>(
        fmt::format("SELECT filename FROM service_filenames WHERE service_id = {} AND hash_id IN {{}};",
                    services_.GetServiceId(service_key)),
        definitions_.FindHashIds(hashes));
    std::ranges::sort(filenames);
    return filenames;
}

// ---- directories

void ServiceDirectories::SetServiceDirectory(ServiceId service_id, const std::vector<HashId>& hash_ids,
                                             const std::string& name, const std::string& note) {
    DeleteServiceDirectory(service_id, name);
    int64_t directory_id = definitions_.GetTextId(name);
    TemporaryIntegerTable files(db_, hash_ids, "hash_id");
    db_.Execute(
        fmt::format(
            "INSERT INTO service_directory_file_map (service_id, directory_id, hash_id) SELECT ?, ?, hash_id FROM {};",
            files.name()),
        service_id, directory_id);
    db_.Execute(
        fmt::format("INSERT INTO service_directories (service_id, directory_id, num_files, total_size, note) SELECT ?, "
                    "?, count(*), ifnull(sum(size), 0), ? FROM {} LEFT JOIN files_info USING (hash_id);",
                    files.name()),
        service_id, directory_id, note);
}

void ServiceDirectories::DeleteServiceDirectory(ServiceId service_id, const std::string& name) {
    int64_t directory_id = definitions_.GetTextId(name);
    db_.Execute("DELETE FROM service_directories WHERE service_id = ? AND directory_id = ?;", service_id, directory_id);
    db_.Execute("DELETE FROM service_directory_file_map WHERE service_id = ? AND directory_id = ?;", service_id,
                directory_id);
}

std::vector<ServiceDirectory> ServiceDirectories::GetDirectories(const ServiceKey& service_key) {
    std::vector<ServiceDirectory> directories;
    for (auto&& [name, num_files, total_size, note] : db_.Query<std::string, int64_t, int64_t, std::string>(
             "SELECT text, num_files, total_size, note FROM service_directories CROSS JOIN texts ON directory_id = "
             "text_id WHERE service_id = ?;",
             services_.GetServiceId(service_key))) {
        directories.push_back({name, num_files, total_size, note});
    }
    return directories;
}

std::vector<Hash> ServiceDirectories::GetDirectoryFiles(const ServiceKey& service_key, const std::string& name) {
    return definitions_.GetHashes(db_.QueryList<HashId>(
        "SELECT hash_id FROM service_directory_file_map WHERE service_id = ? AND directory_id = ?;",
        services_.GetServiceId(service_key), definitions_.GetTextId(name)));
}

}  // namespace tarvel::client
