#include "client/downloader/services/UpdateFiles.h"

#include <fstream>

#include <fmt/format.h>

#include "client/core/jobs/JobKey.h"
#include "client/downloader/seeds/ImportContext.h"
#include "client/media/db_actions/RepositoryActions.h"
#include "client/media/store/ClientFilesManager.h"
#include "foundation/base/ReportErrors.h"
#include "foundation/base/ScopeExit.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/files/reading/Sha256.h"
#include "foundation/network/repository/ContentUpdate.h"
#include "foundation/network/repository/DefinitionsUpdate.h"
#include "foundation/runtime/system/FileCopies.h"
#include "foundation/runtime/threads/Publisher.h"

namespace tarvel::client {

namespace {

// Larger files, such as videos that lie in the same folder, are not read into memory.
constexpr uintmax_t MAX_UPDATE_SIZE = uintmax_t{256} << 20;

// Calls `work` for each item under a popup. It returns whether it succeeded.
template <class Items, class Work>
void ForEachInPopup(const ImportContext& client, const std::string& title, const Items& items, const Work& work) {
    auto job_key = std::make_shared<JobKey>(JobKeyOptions{.cancellable = true});
    job_key->SetVariable(popup_title, title);
    client.publisher.pub(topic::message, job_key);
    ScopeExit finish([&] {
        job_key->DeleteVariable(popup_gauge_1);
        job_key->Finish();
    });
    int64_t num_done = 0;
    int64_t num_errors = 0;
    for (const auto& item : items) {
        if (job_key->WaitIfNeeded()) return job_key->SetVariable(popup_text_1, "Cancelled!");
        if (!work(item)) ++num_errors;
        job_key->SetVariable(popup_text_1, ConvertValueRangeToPrettyString(++num_done, std::ssize(items)));
        job_key->SetVariable(popup_gauge_1, {num_done, std::ssize(items)});
    }
    job_key->SetVariable(
        popup_text_1,
        num_errors == 0 ? "Done!" : fmt::format("Done with {} errors (written to the log).", ToHumanInt(num_errors)));
}

}  // namespace

std::optional<Mime> GetUpdateMime(const SerialisableBase& object) {
    if (dynamic_cast<const repository::DefinitionsUpdate*>(&object)) return APPLICATION_TARVEL_UPDATE_DEFINITIONS;
    if (dynamic_cast<const repository::ContentUpdate*>(&object)) return APPLICATION_TARVEL_UPDATE_CONTENT;
    return std::nullopt;
}

Bytes ReadFileBytes(const std::filesystem::path& path) {
    std::string content(std::filesystem::file_size(path), '\0');
    if (!std::ifstream(path, std::ios::binary).read(content.data(), std::ssize(content))) {
        throw std::system_error(errno, std::generic_category(), fmt::format("Could not read {}", path.string()));
    }
    return Bytes(std::move(content));
}

void ImportUpdateFiles(const ImportContext& client, const std::vector<std::filesystem::path>& paths) {
    ForEachInPopup(client, "importing updates", paths, [&](const std::filesystem::path& path) {
        Bytes bytes;
        std::optional<Mime> mime;
        auto load = [&] {
            if (std::filesystem::file_size(path) > MAX_UPDATE_SIZE) return;
            bytes = ReadFileBytes(path);
            mime = GetUpdateMime(*CreateFromNetworkBytes(bytes));
        };
        if (!ReportErrors(load, [&] { Print(fmt::format("{} did not load correctly!", path.string())); })) return false;
        if (!mime) {
            Print(fmt::format("{} was not an update!", path.string()));
            return false;
        }
        client.db.WriteSynchronous(action::import_update, bytes, GetSHA256(bytes), *mime);
        return true;
    });
}

void ExportUpdateFiles(const ImportContext& client, const std::string& service_name, const std::set<Hash>& hashes,
                       const std::filesystem::path& folder) {
    ForEachInPopup(client, fmt::format("exporting updates for {}", service_name), hashes, [&](const Hash& hash) {
        // Both kinds of update have the same file name.
        return MirrorFile(client.files.GetFilePath(hash, APPLICATION_TARVEL_UPDATE_CONTENT, false),
                          folder / hash.ToHex());
    });
}

}  // namespace tarvel::client
