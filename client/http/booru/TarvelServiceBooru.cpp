#include "client/http/booru/TarvelServiceBooru.h"

#include "client/http/booru/BooruPages.h"
#include "foundation/base/model/Constants.h"

namespace tarvel::client {

namespace {

class TarvelResourceBooru : public TarvelClientResource {
public:
    using TarvelClientResource::TarvelClientResource;

protected:
    void CallbackParseGETArgs(TarvelRequest& request) override {
        static const ParameterTypes types = {{"share_key", ParameterType::BYTES}, {"hash", ParameterType::BYTES}};
        request.parsed_request_args = ParseRequestGETArgs(request.query, types);
    }

    static Bytes GetShareKey(const TarvelRequest& request) {
        return request.parsed_request_args.Get<Bytes>("share_key");
    }
    // Throws when the share is not open to the caller, or does not hold the file.
    LocalBooruCache::Page GetFile(const TarvelRequest& request) const {
        return context_.booru.GetPageInfo(GetShareKey(request), request.parsed_request_args.Get<Hash>("hash"));
    }
};

class TarvelResourceBooruGallery : public TarvelResourceBooru {
public:
    using TarvelResourceBooru::TarvelResourceBooru;
    ResponseContext ThreadDoGETJob(TarvelRequest& request) override {
        Bytes share_key = GetShareKey(request);
        auto share = context_.booru.GetGalleryInfo(share_key);
        auto thumbnail_size = context_.import.legacy_options.Load()->thumbnail_dimensions;
        return ResponseContext(200, TEXT_HTML, MakeGalleryPage(share_key, *share, thumbnail_size));
    }
};

class TarvelResourceBooruPage : public TarvelResourceBooru {
public:
    using TarvelResourceBooru::TarvelResourceBooru;
    ResponseContext ThreadDoGETJob(TarvelRequest& request) override {
        auto [share, file] = GetFile(request);
        return ResponseContext(200, TEXT_HTML, MakeFilePage(GetShareKey(request), *share, *file));
    }
};

class TarvelResourceBooruFile : public TarvelResourceBooru {
public:
    using TarvelResourceBooru::TarvelResourceBooru;
    ResponseContext ThreadDoGETJob(TarvelRequest& request) override {
        auto file = GetFile(request).media_result;
        return AnswerFile(file->GetMime(),
                          [&] { return context_.import.files.GetFilePath(file->GetHash(), file->GetMime()); });
    }
};

class TarvelResourceBooruThumbnail : public TarvelResourceBooru {
public:
    using TarvelResourceBooru::TarvelResourceBooru;
    ResponseContext ThreadDoGETJob(TarvelRequest& request) override {
        auto file = GetFile(request).media_result;
        Mime mime = file->GetMime();
        if (Contains(MIMES_WITH_THUMBNAILS, mime)) {
            // Thumbnails are of several formats; browsers look for themselves.
            return AnswerFile(APPLICATION_UNKNOWN, [&] { return context_.import.files.GetThumbnailPath(*file); });
        }
        return ResponseContext(200, IMAGE_PNG, GetInstallation().static_dir / GetIcon(mime));
    }

private:
    static const char* GetIcon(Mime mime) {
        if (Contains(AUDIO, mime)) return "audio.png";
        if (mime == APPLICATION_PDF) return "pdf.png";
        if (mime == APPLICATION_PSD) return "psd.png";
        return "tarvel.png";
    }
};

}  // namespace

TarvelServiceBooru::TarvelServiceBooru(const std::shared_ptr<ServiceLocalServerService>& service,
                                       const LocalSiteContext& context)
    : TarvelClientService(service, context) {
    AddClientResource<TarvelResourceBooruGallery>("gallery");
    AddClientResource<TarvelResourceBooruPage>("page");
    AddClientResource<TarvelResourceBooruFile>("file");
    AddClientResource<TarvelResourceBooruThumbnail>("thumbnail");
    AddStaticFile("tarvel.ico", GetInstallation().static_dir / "tarvel.ico", "image/x-icon");  // named by the pages
    AddStaticFile("style.css", GetInstallation().static_dir / "local_booru_style.css", "text/css");
}

}  // namespace tarvel::client
