#pragma once

#include "client/core/ClientConstants.h"
#include "foundation/base/serialisation/Json.h"

namespace tarvel::client {

// Which of the imported files something applies to: those that are new, and those that the client had already, in the
// inbox or in the archive.
struct NewInboxArchive {
    bool new_files = true;
    bool inbox = true;
    bool archive = true;
    bool operator==(const NewInboxArchive&) const = default;

    JsonValue ToJson() const { return ToJsonList(new_files, inbox, archive); }
    static NewInboxArchive FromJson(const JsonValue& value) {
        NewInboxArchive result;
        ReadJsonList(value, result.new_files, result.inbox, result.archive);
        return result;
    }
};

constexpr bool NewInboxArchiveMatch(const NewInboxArchive& wanted, ImportStatus status, bool in_inbox) {
    if (status == STATUS_SUCCESSFUL_AND_NEW) return wanted.new_files;
    return status == STATUS_SUCCESSFUL_BUT_REDUNDANT && (in_inbox ? wanted.inbox : wanted.archive);
}

// These answer without knowing the inbox state: whether the file matches, or fails to match, in either state.
constexpr bool NewInboxArchiveMatchIgnorantOfInbox(const NewInboxArchive& wanted, ImportStatus status) {
    return NewInboxArchiveMatch(wanted, status, true) && NewInboxArchiveMatch(wanted, status, false);
}
constexpr bool NewInboxArchiveNonMatchIgnorantOfInbox(const NewInboxArchive& wanted, ImportStatus status) {
    return Contains(SUCCESSFUL_IMPORT_STATES, status) && !NewInboxArchiveMatch(wanted, status, true) &&
           !NewInboxArchiveMatch(wanted, status, false);
}

}  // namespace tarvel::client
