#include "client/controller/sessions/SessionStore.h"

#include <unordered_set>

#include "client/core/db_actions/StoredObjectActions.h"
#include "client/downloader/importers/HDDImport.h"
#include "client/downloader/importers/MultipleGalleryImport.h"
#include "client/downloader/importers/MultipleWatcherImport.h"
#include "client/downloader/importers/SimpleDownloaderImport.h"
#include "client/downloader/importers/URLsImport.h"
#include "client/downloader/seeds/FileSeed.h"
#include "foundation/base/Clock.h"
#include "foundation/base/ReportErrors.h"
#include "foundation/files/reading/Sha256.h"
#include "foundation/runtime/database/TarvelDB.h"
#include "foundation/runtime/threads/Publisher.h"

namespace tarvel::client {

namespace {

// Removes the keys that the pages had in one run of the client.
void RemovePageKeys(JsonValue& tuples) {
    for (JsonValue& tuple : tuples.as_array()) {
        JsonList& data = tuple.at(1).as_array();
        if (AsText(tuple.at(0)) == "pages") {
            RemovePageKeys(data.at(1));
        } else {
            data.at(0).at(2).at(2).as_object().erase("page");
        }
    }
}

// The importer whose files the page shows. Null if there is none.
std::shared_ptr<const FileImporter> GetShownImporter(const ManagementController& page) {
    switch (page.GetType().value_or(MANAGEMENT_TYPE_DUMPER)) {
        case MANAGEMENT_TYPE_IMPORT_HDD:
            return page.GetVariable<HDDImport>("hdd_import");
        case MANAGEMENT_TYPE_IMPORT_SIMPLE_DOWNLOADER:
            return page.GetVariable<SimpleDownloaderImport>("simple_downloader_import");
        case MANAGEMENT_TYPE_IMPORT_MULTIPLE_GALLERY:
            return page.GetVariable<MultipleGalleryImport>("multiple_gallery_import")->GetHighlightedGalleryImport();
        case MANAGEMENT_TYPE_IMPORT_MULTIPLE_WATCHER:
            return page.GetVariable<MultipleWatcherImport>("multiple_watcher_import")->GetHighlightedWatcher();
        case MANAGEMENT_TYPE_IMPORT_URLS:
            return page.GetVariable<URLsImport>("urls_import");
        default:
            return nullptr;
    }
}

// The importers have gone on since the pages were asked for their hashes. A file that the stored import list calls
// finished must also be on the stored page, as nothing else would bring it back there.
void AddFilesImportedSince(int64_t time, PageTuple& page) {
    constexpr int64_t TIME_ON_THE_WAY = 2;  // seconds from the import to the page
    auto importer = GetShownImporter(*page.management_controller);
    if (!importer) return;
    if (importer->HasUnpausedFileWork()) {  // a copy stands still
        page.management_controller = page.management_controller->Duplicate();
        importer = GetShownImporter(*page.management_controller);
    }
    const FileImportOptionsPtr options = importer->GetFileImportOptions();
    std::optional<std::unordered_set<Hash>> known;
    for (const FileSeedPtr& seed : importer->GetFileSeedCache()->GetFileSeeds()) {
        if (seed->GetSummary().modified < time - TIME_ON_THE_WAY || !seed->ShouldPresent(*options)) continue;
        if (!known) known.emplace(page.hashes.begin(), page.hashes.end());
        if (known->insert(*seed->GetHash()).second) page.hashes.push_back(*seed->GetHash());
    }
}

void AddFilesImportedSince(int64_t time, PageTuples& tuples) {
    for (PageTuple& tuple : tuples) {
        if (tuple.IsPageOfPages()) {
            AddFilesImportedSince(time, tuple.pages);
        } else {
            LogErrors([&] { AddFilesImportedSince(time, tuple); });
        }
    }
}

Bytes GetDigest(JsonValue session_info) {
    RemovePageKeys(session_info);
    return GetSHA256(Bytes(DumpJson(session_info)));
}

}  // namespace

void SessionStore::RefreshCatalogue() {
    {
        Lock lock(catalogue_lock_);
        catalogue_.Store(std::make_shared<Catalogue>(
            db_.Read(action::serialisable_names, SERIALISABLE_TYPE_GUI_SESSION),
            db_.Read(action::serialisable_names_to_backup_timestamps, SERIALISABLE_TYPE_GUI_SESSION)));
    }
    publisher_.pub(topic::notify_new_sessions);
}

PageTuples SessionStore::Load(const std::string& name, std::optional<int64_t> backup_timestamp) {
    auto objects = db_.Read(action::serialisable_named, SERIALISABLE_TYPE_GUI_SESSION, name, backup_timestamp);
    return ExpectSerialisable<GUISession>(objects.at(0))->TakePageTuples();
}

void SessionStore::Delete(const std::string& name) {
    {
        Lock lock(save_lock_);
        db_.WriteSynchronous(action::delete_serialisable_named, SERIALISABLE_TYPE_GUI_SESSION, name, std::nullopt);
        stored_digests_[name] = {};  // else unchanged pages would not be stored again
    }
    RefreshCatalogue();
}

std::function<void()> SessionStore::PrepareSave(std::string name, std::shared_ptr<const PageTuples> page_tuples) {
    return [self = shared_from_this(), name = std::move(name), page_tuples, time = GetNow(), serial = ++last_serial_] {
        PageTuples tuples = *page_tuples;
        AddFilesImportedSince(time, tuples);
        self->Save(GUISession(name, std::move(tuples)), serial);
    };
}

const Bytes& SessionStore::GetStoredDigest(const std::string& name) {
    const auto [digest, is_unknown] = stored_digests_.try_emplace(name);
    if (is_unknown && GetCatalogue()->names.contains(name))
        LogErrors([&] { digest->second = GetDigest(StoredObject::From(GUISession(name, Load(name))).info); });
    return digest->second;
}

void SessionStore::Save(const GUISession& session, uint64_t serial) {
    const std::string name = session.GetName();
    const bool is_automatic = name == LAST_SESSION_NAME || name == EXIT_SESSION_NAME;
    StoredObject stored = StoredObject::From(session);
    const Bytes digest = is_automatic ? GetDigest(stored.info) : Bytes();
    {
        Lock lock(save_lock_);
        if (serial < stored_serials_[name]) return;
        stored_serials_[name] = serial;
        if (is_automatic && digest == GetStoredDigest(name)) return;
        db_.WriteSynchronous(action::write_serialisable, std::move(stored));
        db_.CommitChanges();  // from here on, a kill does not lose it
        if (is_automatic) stored_digests_[name] = digest;
    }
    RefreshCatalogue();
}

}  // namespace tarvel::client
