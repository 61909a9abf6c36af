#include "client/controller/DatabaseHost.h"

#include "client/controller/ClientGUI.h"
#include "client/controller/Controller.h"
#include "client/controller/GUIThread.h"
#include "client/controller/LibraryDefaults.h"
#include "client/controller/ManagerVersionSteps.h"
#include "client/core/stored/DefaultImageboards.h"
#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/media/store/ClientFilesManager.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/Globals.h"
#include "foundation/base/text/Print.h"

namespace tarvel::client {

void DatabaseHost::ShowMessageAndWait(const std::string& text) {
    DebugPrint(text);
    client_.gui_thread.CallBlocking([&gui = client_.gui, text] { gui.ShowMessage("tarvel client", text); });
}

void DatabaseHost::ShowCatastrophe(const std::string& text) {
    client_.gui_thread.Post([&gui = client_.gui, text] { gui.ShowMessage(CATASTROPHE_TITLE, text); });
}

void DatabaseHost::LeaveDatabase(const std::string& reason) {
    client_.gui_thread.Post([this, reason] {
        if (TG::program_is_shutting_down) return;  // it tells the user at its end
        client_.gui.ShowMessage(CATASTROPHE_TITLE, reason);
        client_.controller.CloseAtOnce();
    });
}

bool DatabaseHost::AskYesNo(const std::string& title, const std::string& text, const std::string& yes,
                            const std::string& no) {
    return client_.gui_thread.CallBlocking(
        [&gui = client_.gui, question = ClientGUI::Question{title, text, yes, no}] { return gui.AskYesNo(question); });
}

void DatabaseHost::UpdateManagers(const VersionStep& step) {
    UpdateStoredManagers(step);
}

bool DatabaseHost::ShouldStopThisWork(MaintenanceMode mode, std::optional<int64_t> stop_time) {
    return client_.controller.ShouldStopThisWork(mode, stop_time);
}

bool DatabaseHost::IsFileMissing(const Hash& hash, Mime mime) {
    auto* files = files_.load();
    return files && files->LocklessIsFileMissing(hash, mime);
}

bool DatabaseHost::HasThumbnail(const Hash& hash) {
    auto* files = files_.load();
    return files && files->LocklessHasThumbnail(hash);
}

void DatabaseHost::AddFileFromBytes(const Hash& hash, Mime mime, const Bytes& file_bytes) {
    auto* files = files_.load();
    if (!files) throw FileMissingException("There is no file store yet!");
    files->LocklessAddFileFromBytes(hash, mime, file_bytes);
}

void DatabaseHost::SyncNewFiles() {
    if (auto* files = files_.load()) files->SyncNewFiles();
}

void DatabaseHost::DeletePhysicalFiles(std::vector<Hash> files, std::vector<Hash> thumbnails) {
    if (auto* store = files_.load()) store->DeletePhysicalFiles(std::move(files), std::move(thumbnails));
}

void DatabaseHost::SetPasswordDigest(const std::optional<Bytes>& digest) {
    client_.legacy_options.Update([&](const auto& old) {
        auto changed = std::make_shared<LegacyOptions>(*old);
        changed->password = digest;
        return changed;
    });
}

std::vector<StoredObject> DatabaseHost::MakeDefaultObjects() {
    return MakeDefaultLibraryObjects();
}

std::shared_ptr<ClientOptions> DatabaseHost::MakeDefaultClientOptions() {
    return MakeDefaultLibraryOptions();
}

std::function<bool(std::string_view url)> DatabaseHost::MakeURLClassTest(const std::string& url_class) {
    return [parsed = CreateFromString<URLClass>(url_class)](std::string_view url) { return parsed->Matches(url); };
}

std::string DatabaseHost::NormaliseURL(const std::string& url) {
    const NetworkDomainManager* domains = domains_;
    try {
        return domains ? domains->NormaliseURL(url) : url;
    } catch (const URLClassException&) {
        return url;  // files can be known under any text
    }
}

void DatabaseHost::ResetIdleTimer() {
    client_.controller.ResetIdleTimer();
}

std::map<std::string, YamlValue> DatabaseHost::GetDefaultImageboards() {
    std::map<std::string, YamlValue> result;
    for (const auto& [site, boards] : client::GetDefaultImageboards()) result.emplace(site, boards);
    return result;
}

}  // namespace tarvel::client
