#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>

#include "client/core/import_options/NewInboxArchive.h"
#include "foundation/base/model/Mimes.h"
#include "foundation/base/serialisation/Serialisable.h"

namespace tarvel::client {

// Which files an importer accepts, what happens to them then, and which of them it shows. A plain value: whoever edits
// it replaces it whole.
struct FileImportOptions : public Serialisable<FileImportOptions, SERIALISABLE_TYPE_FILE_IMPORT_OPTIONS, 4> {
    using Resolution = std::pair<int64_t, int64_t>;  // width and height

    bool exclude_deleted = true;
    bool do_not_check_known_urls_before_importing = false;
    bool do_not_check_hashes_before_importing = false;
    bool allow_decompression_bombs = false;
    std::optional<int64_t> min_size;  // bytes
    std::optional<int64_t> max_size;
    std::optional<int64_t> max_gif_size;
    std::optional<Resolution> min_resolution;
    std::optional<Resolution> max_resolution;

    bool automatic_archive = false;
    bool associate_source_urls = true;

    NewInboxArchive presentation;

    // Both throw SizeException for a file outside the limits. Unknown values pass.
    void CheckFileIsValid(int64_t size, Mime mime, std::optional<int64_t> width, std::optional<int64_t> height) const;
    // Checks a running download by its announced size, or by the bytes received so far.
    void CheckNetworkDownload(std::optional<Mime> possible_mime, int64_t num_bytes, bool is_complete_file_size) const;

    bool ShouldPresent(ImportStatus status, bool in_inbox) const {
        return NewInboxArchiveMatch(presentation, status, in_inbox);
    }
    bool ShouldPresentIgnorantOfInbox(ImportStatus status) const {
        return NewInboxArchiveMatchIgnorantOfInbox(presentation, status);
    }
    bool ShouldNotPresentIgnorantOfInbox(ImportStatus status) const {
        return NewInboxArchiveNonMatchIgnorantOfInbox(presentation, status);
    }

    std::string GetSummary() const;

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;
    std::pair<int, JsonValue> UpdateSerialisableInfo(int version, JsonValue old_info) override;
};

}  // namespace tarvel::client
