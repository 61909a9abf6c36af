#include "server/http/TarvelServiceRepositoryFile.h"

#include <thread>

#include "foundation/base/Collections.h"
#include "foundation/base/Exceptions.h"
#include "foundation/network/http/UploadedFile.h"
#include "foundation/network/repository/Account.h"
#include "foundation/network/repository/ServerServiceRepository.h"
#include "foundation/runtime/database/TarvelDB.h"
#include "foundation/runtime/system/TemporaryFiles.h"
#include "foundation/runtime/threads/MemoryLimit.h"
#include "server/http/TarvelResourceRestricted.h"

namespace tarvel::server {

namespace {

class TarvelResourceRestrictedRepositoryFile : public TarvelResourceRestricted {
public:
    using TarvelResourceRestricted::TarvelResourceRestricted;
    ResponseContext ThreadDoGETJob(TarvelRequest& request) override {
        CheckBandwidth();
        Hash hash = request.parsed_request_args.Get<Bytes>("hash");
        auto mime = context_.db.Read(action::service_has_file, GetServiceKey(), hash);
        if (!mime) throw NotFoundException("File not found on this service!");
        return ResponseContext(200, *mime, context_.files.GetFilePath(hash));
    }

    ResponseContext ThreadDoPOSTJob(TarvelRequest& request) override {
        const AccountPtr& uploader = request.tarvel_account;
        if (GetBodyKind(request) != BodyKind::FILE) {
            throw BadRequestException("It looks like the parameter \"hash\" was missing!");
        }
        // Nobody else's files are even looked into.
        if (!MayUpload(*uploader)) return ResponseContext(200);
        const std::shared_ptr<UploadedFile> upload = Inspect(request);
        FileStore::Flush(*upload->file);

        auto repository = GetLiveService<ServerServiceRepositoryFile>();
        std::optional<std::string> uploader_ip;
        if (repository->LogUploaderIPs()) uploader_ip = request.client_address;
        ServerServiceRepository::UploadStamp stamp(*repository);
        context_.db.WriteSynchronous(action::file, repository, uploader, upload, std::move(uploader_ip),
                                     stamp.GetTimestamp());
        context_.db.CommitChanges();  // the client forgets what it uploaded
        return ResponseContext(200);
    }

protected:
    void CallbackEstablishAccountFromHeader(TarvelRequest& request) override {
        TarvelResourceRestricted::CallbackEstablishAccountFromHeader(request);
        if (request.method != "POST" || GetBodyKind(request) != BodyKind::FILE) return;
        request.max_body_size = UINT64_MAX;
        request.body_folder = context_.files.GetUploadFolder();
        request.keeps_body = request.tarvel_account->IsFunctional() && MayUpload(*request.tarvel_account);
    }

private:
    // Many at once would all take so long that their senders give up.
    static std::shared_ptr<UploadedFile> Inspect(TarvelRequest& request) {
        static auto* const cores = new MemoryLimit(std::max(1u, std::thread::hardware_concurrency()));
        const MemoryLimit::Share core = cores->Take(1);
        if (request.is_disconnected()) throw ServerBusyException("The sender has given up.");  // and will send it again
        return std::make_shared<UploadedFile>(ParseFileArguments(request.body.GetFile(request.body_folder),
                                                                 DecompressionBombsOK(*request.tarvel_account)));
    }
    static bool MayUpload(const repository::Account& account) {
        return account.HasPermission(CONTENT_TYPE_FILES, PERMISSION_ACTION_CREATE);
    }
    static bool DecompressionBombsOK(const repository::Account& account) {
        return account.HasPermission(CONTENT_TYPE_ACCOUNTS, PERMISSION_ACTION_CREATE);
    }
};

class TarvelResourceRestrictedRepositoryThumbnail : public TarvelResourceRestricted {
public:
    using TarvelResourceRestricted::TarvelResourceRestricted;
    ResponseContext ThreadDoGETJob(TarvelRequest& request) override {
        CheckBandwidth();
        Hash hash = request.parsed_request_args.Get<Bytes>("hash");
        auto mime = context_.db.Read(action::service_has_file, GetServiceKey(), hash);
        if (!mime) throw NotFoundException("Thumbnail not found on this service!");
        if (!Contains(MIMES_WITH_THUMBNAILS, *mime)) {
            throw NotFoundException("That mime should not have a thumbnail!");
        }
        return ResponseContext(200, APPLICATION_OCTET_STREAM, context_.files.GetThumbnailPath(hash));
    }
};

class TarvelResourceRestrictedIP : public TarvelResourceRestricted {
public:
    using TarvelResourceRestricted::TarvelResourceRestricted;
    ResponseContext ThreadDoGETJob(TarvelRequest& request) override {
        Hash hash = request.parsed_request_args.Get<Bytes>("hash");
        auto [address, timestamp] = context_.db.Read(action::ip, GetServiceKey(), request.tarvel_account, hash);
        SerialisableDictionary answer;
        answer.Set("ip", address);
        answer.Set("timestamp", timestamp);
        return ResponseContext(200, APPLICATION_JSON, repository::DumpTarvelArgsToNetworkBytes(answer));
    }
};

}  // namespace

TarvelServiceRepositoryFile::TarvelServiceRepositoryFile(const ServerServicePtr& service, const SiteContext& context)
    : TarvelServiceRepository(service, context) {
    AddResource<TarvelResourceRestrictedRepositoryFile>("file", REMOTE_DOMAIN, context);
    AddResource<TarvelResourceRestrictedRepositoryThumbnail>("thumbnail", REMOTE_DOMAIN, context);
    AddResource<TarvelResourceRestrictedIP>("ip", REMOTE_DOMAIN, context);
}

}  // namespace tarvel::server
