#pragma once

#include <atomic>

#include "client/core/options/LegacyOptions.h"
#include "client/db/common/RunningClient.h"

namespace tarvel::client {

class ClientFilesManager;
class ClientGUI;
class Controller;
class GUIThread;
class NetworkDomainManager;
class TagCensorshipManager;
class TagSiblingsManager;

// What the running client answers its database. Owned by the controller.
class DatabaseHost : public RunningClient {
public:
    struct Client {
        Controller& controller;
        ClientGUI& gui;
        GUIThread& gui_thread;
        ClientOptions& options;
        LegacyOptionsSnapshot& legacy_options;
        const TagSiblingsManager& siblings;
        const TagCensorshipManager& censorship;
    };
    explicit DatabaseHost(Client client) : client_(client) {}

    // Call it once the file store exists. The store must outlive the database's thread.
    void SetFiles(ClientFilesManager& files) { files_ = &files; }
    void SetDomains(const NetworkDomainManager& domains) { domains_ = &domains; }  // likewise

    void ShowMessageAndWait(const std::string& text) override;
    void ShowCatastrophe(const std::string& text) override;
    void LeaveDatabase(const std::string& reason) override;
    bool AskYesNo(const std::string& title, const std::string& text, const std::string& yes,
                  const std::string& no) override;
    void UpdateManagers(const VersionStep& step) override;
    bool ShouldStopThisWork(MaintenanceMode mode, std::optional<int64_t> stop_time) override;
    void ResetIdleTimer() override;
    std::function<bool(std::string_view url)> MakeURLClassTest(const std::string& url_class) override;
    std::string NormaliseURL(const std::string& url) override;
    const TagSiblingsManager* GetTagSiblings() override { return &client_.siblings; }
    const TagCensorshipManager* GetTagCensorship() override { return &client_.censorship; }
    bool IsFileMissing(const Hash& hash, Mime mime) override;
    bool HasThumbnail(const Hash& hash) override;
    void AddFileFromBytes(const Hash& hash, Mime mime, const Bytes& file_bytes) override;
    void SyncNewFiles() override;
    void DeletePhysicalFiles(std::vector<Hash> files, std::vector<Hash> thumbnails) override;
    ClientOptions& GetOptions() override { return client_.options; }
    void SetPasswordDigest(const std::optional<Bytes>& digest) override;
    std::shared_ptr<ClientOptions> MakeDefaultClientOptions() override;
    std::vector<StoredObject> MakeDefaultObjects() override;
    std::map<std::string, YamlValue> GetDefaultImageboards() override;

private:
    const Client client_;
    std::atomic<ClientFilesManager*> files_{nullptr};
    std::atomic<const NetworkDomainManager*> domains_{nullptr};
};

}  // namespace tarvel::client
