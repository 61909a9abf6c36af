#include "server/http/TarvelServiceRepository.h"

#include "foundation/base/Exceptions.h"
#include "foundation/network/repository/ClientToServerUpdate.h"
#include "foundation/network/repository/Petition.h"
#include "foundation/network/repository/ServerServiceRepository.h"
#include "foundation/runtime/database/TarvelDB.h"
#include "server/http/TarvelResourceRestricted.h"

namespace tarvel::server {

namespace {

class TarvelResourceRestrictedNumPetitions : public TarvelResourceRestricted {
public:
    using TarvelResourceRestricted::TarvelResourceRestricted;
    ResponseContext ThreadDoGETJob(TarvelRequest& request) override {
        return AnswerWith("num_petitions",
                          context_.db.Read(action::num_petitions, GetServiceKey(), request.tarvel_account));
    }
};

class TarvelResourceRestrictedPetition : public TarvelResourceRestricted {
public:
    using TarvelResourceRestricted::TarvelResourceRestricted;
    ResponseContext ThreadDoGETJob(TarvelRequest& request) override {
        auto content_type = request.parsed_request_args.Get<ContentType>("content_type");
        auto status = request.parsed_request_args.Get<ContentStatus>("status");
        return AnswerWith("petition", context_.db.Read(action::petition, GetServiceKey(), request.tarvel_account,
                                                       content_type, status));
    }
};

class TarvelResourceRestrictedUpdate : public TarvelResourceRestricted {
public:
    using TarvelResourceRestricted::TarvelResourceRestricted;
    ResponseContext ThreadDoGETJob(TarvelRequest& request) override {
        CheckBandwidth();
        Hash update_hash = request.parsed_request_args.Get<Bytes>("update_hash");
        if (!GetLiveService<ServerServiceRepository>()->HasUpdateHash(update_hash)) {
            throw NotFoundException("This update hash does not exist on this service!");
        }
        return ResponseContext(200, APPLICATION_OCTET_STREAM, context_.files.GetFilePath(update_hash));
    }
    ResponseContext ThreadDoPOSTJob(TarvelRequest& request) override {
        auto client_to_server_update =
            request.parsed_request_args.Get<repository::ClientToServerUpdate>("client_to_server_update");
        auto repository = GetLiveService<ServerServiceRepository>();
        ServerServiceRepository::UploadStamp stamp(*repository);
        context_.db.WriteSynchronous(action::update, GetServiceKey(), request.tarvel_account,
                                     std::move(client_to_server_update), stamp.GetTimestamp());
        context_.db.CommitChanges();  // the client forgets what it uploaded
        return ResponseContext(200);
    }
};

class TarvelResourceRestrictedMetadataUpdate : public TarvelResourceRestricted {
public:
    using TarvelResourceRestricted::TarvelResourceRestricted;
    ResponseContext ThreadDoGETJob(TarvelRequest& request) override {
        auto since = request.parsed_request_args.Get<int64_t>("since");
        return AnswerWith("metadata_slice", GetLiveService<ServerServiceRepository>()->GetMetadataSlice(since));
    }
};

}  // namespace

TarvelServiceRepository::TarvelServiceRepository(const ServerServicePtr& service, const SiteContext& context)
    : TarvelServiceRestricted(service, context) {
    AddResource<TarvelResourceRestrictedNumPetitions>("num_petitions", REMOTE_DOMAIN, context);
    AddResource<TarvelResourceRestrictedPetition>("petition", REMOTE_DOMAIN, context);
    AddResource<TarvelResourceRestrictedUpdate>("update", REMOTE_DOMAIN, context);
    AddResource<TarvelResourceRestrictedMetadataUpdate>("metadata", REMOTE_DOMAIN, context);
}

}  // namespace tarvel::server
