#include "client/downloader/services/ServerProbes.h"

#include <fmt/format.h>

#include "client/core/ClientConstants.h"
#include "client/downloader/domains/NetworkSessionManager.h"
#include "client/downloader/network/NetworkEngine.h"
#include "client/downloader/network/NetworkJobTarvel.h"
#include "client/downloader/seeds/ImportContext.h"
#include "client/downloader/services/IPFSDaemon.h"
#include "foundation/network/repository/InitialRegistrationKey.h"
#include "foundation/network/repository/RepositoryProtocol.h"

namespace tarvel::client {

namespace {

std::shared_ptr<NetworkJobTarvel> MakeJob(const repository::Credentials& address, std::string_view command) {
    auto job = std::make_shared<NetworkJobTarvel>(
        TEST_SERVICE_KEY, "GET", fmt::format("https://{}:{}/{}", address.GetHost(), address.GetPort(), command));
    job->OnlyTryConnectionOnce();
    job->OverrideBandwidth();
    job->SetForLogin(true);
    return job;
}

Bytes Send(NetworkEngine& engine, const NetworkJobPtr& job) {
    // One server's cookies must not reach the next one that is tried.
    engine.session_manager().ClearSession(NetworkContext(NETWORK_CONTEXT_TARVEL, TEST_SERVICE_KEY));
    engine.AddJob(job);
    job->WaitUntilDone();
    return job->GetContentBytes();
}

}  // namespace

void TestAddress(const ImportContext& client, ServiceType service_type, const repository::Credentials& address) {
    if (service_type == IPFS) {
        SerialisableDictionary settings;
        settings.Set("credentials", std::make_shared<repository::Credentials>(address));
        IPFSDaemon(client, GenerateService(TEST_SERVICE_KEY, IPFS, "test service", settings)).GetDaemonVersion();
    } else {
        Send(client.engine, MakeJob(address, ""));
    }
}

std::optional<Bytes> ParseRegistrationKey(std::string_view text) {
    const std::string initial_key = repository::GetInitialRegistrationKey();
    if (text != initial_key && text.starts_with('r')) text.remove_prefix(1);
    if (text == initial_key) return Bytes(initial_key);
    try {
        Bytes key = Bytes::FromHex(text);
        if (!key.empty()) return key;
    } catch (const SerialisationException&) {
    }
    return std::nullopt;
}

Bytes FetchAccessKey(const ImportContext& client, const repository::Credentials& address, const Bytes& registration_key,
                     const std::optional<Bytes>& certificate) {
    auto job = MakeJob(address, fmt::format("access_key?registration_key={}", registration_key.ToHex()));
    job->ExpectCertificate(certificate);
    try {
        return repository::ParseNetworkBytesToParsedTarvelArgs(Send(client.engine, job)).Get<Bytes>("access_key");
    } catch (const InsufficientCredentialsException& error) {
        throw InsufficientCredentialsException(fmt::format("{}\n\nThe key may have been used already.", error.what()));
    }
}

bool VerifyAccessKey(const ImportContext& client, ServiceType service_type, const repository::Credentials& credentials,
                     const std::optional<Bytes>& certificate) {
    if (!credentials.HasAccessKey()) throw MissingCredentialsException("this service has no access key set");
    auto job = MakeJob(credentials, "access_key_verification");
    job->ExpectServiceType(service_type);
    job->ExpectCertificate(certificate);
    job->AddAdditionalHeader("Tarvel-Key", credentials.GetAccessKey()->ToHex());
    return repository::ParseNetworkBytesToParsedTarvelArgs(Send(client.engine, job)).Get<bool>("verified");
}

}  // namespace tarvel::client
