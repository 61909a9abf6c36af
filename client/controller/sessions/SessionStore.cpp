#include "client/controller/sessions/SessionStore.h"

#include "client/core/db_actions/StoredObjectActions.h"
#include "foundation/files/reading/Sha256.h"
#include "foundation/runtime/database/TarvelDB.h"
#include "foundation/runtime/threads/Publisher.h"

namespace tarvel::client {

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
    db_.WriteSynchronous(action::delete_serialisable_named, SERIALISABLE_TYPE_GUI_SESSION, name, std::nullopt);
    RefreshCatalogue();
}

std::function<void()> SessionStore::PrepareSave(std::string name, std::shared_ptr<const PageTuples> page_tuples) {
    return [self = shared_from_this(), name = std::move(name), page_tuples, serial = ++last_serial_] {
        self->Save(GUISession(name, *page_tuples), serial);
    };
}

void SessionStore::Save(const GUISession& session, uint64_t serial) {
    const std::string name = session.GetName();
    const bool is_last_session = name == LAST_SESSION_NAME;
    StoredObject stored = StoredObject::From(session);
    const Bytes digest = is_last_session ? GetSHA256(Bytes(DumpJson(stored.info))) : Bytes();
    {
        Lock lock(save_lock_);
        if (serial < stored_serials_[name]) return;
        stored_serials_[name] = serial;
        if (is_last_session && digest == last_session_digest_) return;
        db_.WriteSynchronous(action::write_serialisable, std::move(stored));
        db_.CommitChanges();  // from here on, a kill does not lose it
        if (is_last_session) last_session_digest_ = digest;
    }
    RefreshCatalogue();
}

}  // namespace tarvel::client
