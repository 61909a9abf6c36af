#include <fmt/format.h>

#include "client/http/api/TarvelResourceClientAPI.h"
#include "client/http/api/TarvelServiceClientAPI.h"
#include "foundation/base/Exceptions.h"
#include "foundation/runtime/system/TemporaryFiles.h"

namespace tarvel::client {

namespace {

class TarvelResourceClientAPIRestrictedAddFile
    : public TarvelResourceClientAPIPermitted<CLIENT_API_PERMISSION_ADD_FILES> {
public:
    using TarvelResourceClientAPIPermitted::TarvelResourceClientAPIPermitted;
    ResponseContext ThreadDoPOSTJob(TarvelRequest& request) override {
        std::shared_ptr<TemporaryFile> file =
            GetBodyKind(request) == BodyKind::FILE ? request.body.GetFile(request.body_folder) : CopyNamedFile(request);
        ImportFileStatus result = Import(file->path());
        return AnswerJson({{"status", ToJson(result.status)},
                           {"hash", result.hash ? result.hash->ToHex() : ""},
                           {"note", result.note}});
    }

protected:
    void CallbackEstablishAccountFromHeader(TarvelRequest& request) override {
        TarvelResourceClientAPIPermitted::CallbackEstablishAccountFromHeader(request);
        request.body_folder = context_.import.files.GetFolderForImports();
    }

private:
    std::shared_ptr<TemporaryFile> CopyNamedFile(const TarvelRequest& request) const {
        std::filesystem::path path = request.parsed_request_args.GetValue<std::string>("path");
        std::error_code error;
        auto type = std::filesystem::status(path, error).type();
        if (type == std::filesystem::file_type::not_found || type == std::filesystem::file_type::none) {
            throw BadRequestException(fmt::format("Path \"{}\" does not exist!", path.string()));
        }
        // Reading a device or a pipe might never end.
        if (type != std::filesystem::file_type::regular) {
            throw BadRequestException(fmt::format("Path \"{}\" is not a file!", path.string()));
        }
        return std::make_shared<TemporaryFile>(context_.import.files.MakeTemporaryCopy(path));
    }

    // A file that cannot be imported is an answer, too.
    ImportFileStatus Import(const std::filesystem::path& path) const {
        FileImportJob job(context_.import, path, context_.import.options.GetDefaultFileImportOptions("quiet"));
        try {
            return job.DoWork();
        } catch (const ShutdownException&) {
            throw;
        } catch (...) {
            std::optional<Hash> hash;
            if (!job.GetHash().empty()) hash = job.GetHash();
            return {.status = STATUS_ERROR, .hash = hash, .note = DescribeError().trace};
        }
    }
};

}  // namespace

void TarvelServiceClientAPI::AddAddFilesPaths() {
    AddClientResource<TarvelResourceClientAPIRestrictedAddFile>("add_files/add_file");
}

}  // namespace tarvel::client
