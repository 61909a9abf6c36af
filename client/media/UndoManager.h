#pragma once

#include <cstddef>
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "client/core/Topics.h"
#include "foundation/base/Mutex.h"

namespace tarvel {
class Publisher;
class SerialQueue;
class TarvelDB;
}  // namespace tarvel

namespace tarvel::client {

class KnownServices;
struct InverseUpdates;

// Takes back the user's edits of tags, inbox and uploads, and does them again. What cannot be taken back, such as a
// deleted file, it does not know of. What was uploaded meanwhile stays on its service, and the user is told so. Owned
// by the controller. Any thread may call it.
class UndoManager : public std::enable_shared_from_this<UndoManager> {
public:
    // All of these must outlive this object.
    UndoManager(Publisher& publisher, TarvelDB& db, const KnownServices& services)
        : publisher_(publisher), db_(db), services_(services) {}

    // Follows the topics 'undo' and 'redo'; with a queue, without holding up other topics.
    void Start(SerialQueue* queue = nullptr);

    // Records a change that the user makes, and clears the redo history. Returns what takes it back, which the database
    // limits while it makes the change (action::undoable_content_updates); empty if it cannot be taken back.
    std::shared_ptr<InverseUpdates> AddCommand(const ServiceKeysToContentUpdates& updates);

    // Both wait for the database. When it fails they throw, and the same step is the next one again. The topics choose
    // their step at once, so that it is the last one that the user had made, however long the database takes.
    void Undo();
    void Redo();

    // "undo archive 12 files" and "redo ...", for a menu; no value when there is nothing to undo or redo.
    std::pair<std::optional<std::string>, std::optional<std::string>> GetUndoRedoStrings() const;

private:
    using Waiting = std::function<void()>;
    Waiting BeginUndo();  // empty when there is nothing to do
    Waiting BeginRedo();
    Waiting MakeWaiting(ContentUpdatesPtr updates, Waiting wait);
    void TakeBackStep(const ContentUpdatesPtr& updates);  // the database has failed to write them
    void ForgetDeletedServices();
    void NoteUploads(const ContentUpdatesPtr& updates);

    struct Command {
        ContentUpdatesPtr done;
        ContentUpdatesPtr undone;
        std::set<ServiceKey> uploaded_to = {};
    };

    Publisher& publisher_;
    TarvelDB& db_;
    const KnownServices& services_;

    mutable Mutex lock_;
    std::vector<Command> commands_ GUARDED_BY(lock_);
    size_t current_ GUARDED_BY(lock_) = 0;  // the commands before it are in force
};

}  // namespace tarvel::client
