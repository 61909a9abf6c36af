#include "client/downloader/services/IPFSDaemon.h"

#include <fmt/format.h>

#include "client/core/Topics.h"
#include "client/core/db_actions/ServiceActions.h"
#include "client/downloader/network/NetworkEngine.h"
#include "client/downloader/seeds/Importing.h"
#include "client/media/db_actions/FileActions.h"
#include "client/media/db_actions/WriteContentUpdates.h"
#include "client/media/results/MediaResult.h"
#include "client/media/store/ClientFilesManager.h"
#include "foundation/base/ReportErrors.h"
#include "foundation/base/ScopeExit.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/PercentEncoding.h"
#include "foundation/runtime/system/Paths.h"
#include "foundation/runtime/threads/Publisher.h"

namespace tarvel::client {

namespace {

constexpr int MAX_DIRECTORY_DEPTH = 100;
constexpr const char* NOCOPY_COMMAND = "config?arg=Experimental.FilestoreEnabled";

// The empty directory is the same everywhere.
constexpr const char* EMPTY_DIRECTORY = "QmUNLLsPACCz1vLxQVkXqqLX5R1X345qqfHbsf67hvA3Nn";

// Makes a query value of a multihash, which comes from the user or from a stranger's directory.
std::string Encode(const std::string& multihash) {
    if (multihash.empty() || multihash == "." || multihash == "..") {
        throw BadRequestException(fmt::format("\"{}\" is not a multihash!", multihash));
    }
    return PercentEncode(multihash, "");
}

bool Mentions(const std::exception& error, std::string_view text) {
    return std::string_view(error.what()).find(text) != std::string_view::npos;
}

std::string GetText(const JsonValue& answer, std::string_view key) {
    return std::string(AsText(At(answer, key)));
}

std::shared_ptr<MediaResult> ReadMediaResult(TarvelDB& db, const Hash& hash) {
    auto results = db.Read(action::media_results, {hash}, false);
    if (results.empty()) throw DataMissing(fmt::format("The client does not know the file {}!", hash.ToHex()));
    return results[0];
}

}  // namespace

IPFSDaemon::IPFSDaemon(const ImportContext& client, const ServicePtr& service)
    : client_(client),
      service_(service, &dynamic_cast<const ServiceIPFS&>(*service)),
      api_base_url_(fmt::format("http://{}:{}/api/v0/", service_->GetCredentials().GetHost(),
                                service_->GetCredentials().GetPort())) {}

NetworkJobPtr IPFSDaemon::MakeJob(const std::string& method, const std::string& url,
                                  NetworkJobArguments arguments) const {
    auto job = std::make_shared<NetworkJobIPFS>(service_->GetServiceKey(), method, url, std::move(arguments));
    job->OverrideBandwidth();
    return job;
}

std::string IPFSDaemon::Send(const Call& call) {
    const std::string method = call.form.empty() ? method_ : "POST";  // every daemon takes a form by POST
    auto job = MakeJob(method, api_base_url_ + call.command, {.temp_path = call.destination});
    if (call.only_try_once) job->OnlyTryConnectionOnce();
    if (!call.form.empty()) job->SetFiles(call.form);
    if (popup_) popup_->SetVariable(popup_network_job, job);
    ScopeExit hide([&] {
        if (popup_) popup_->SetVariable(popup_network_job, nullptr);
    });
    client_.engine.AddJob(job);
    try {
        job->WaitUntilDone(popup_.get());
    } catch (const NetworkException& error) {
        if (method == "POST" || !std::string_view(error.what()).starts_with("405:")) throw;
        method_ = "POST";
        return Send(call);
    }
    return call.destination ? "" : job->GetContentText();
}

std::optional<JsonValue> IPFSDaemon::AskObjectCommand(const std::string& command) {
    if (!has_object_commands_) return std::nullopt;
    try {
        return Ask({command});
    } catch (const NetworkInfrastructureException&) {
        throw;  // the daemon did not answer
    } catch (const NetworkException&) {
        has_object_commands_ = false;
        return std::nullopt;
    }
}

// ---- the daemon's settings

std::string IPFSDaemon::GetDaemonVersion() {
    return GetText(Ask({.command = "version", .only_try_once = true}), "Version");
}

bool IPFSDaemon::GetNoCopyEnabled() {
    try {
        return FromJson<bool>(At(Ask({.command = NOCOPY_COMMAND, .only_try_once = true}), "Value"));
    } catch (const NetworkException& error) {
        if (Mentions(error, "key has no attributes")) return false;
        throw;
    }
}

bool IPFSDaemon::EnableNoCopy(bool value) {
    const std::string command = fmt::format("{}&arg={}&bool=true", NOCOPY_COMMAND, value);
    return At(Ask({.command = command, .only_try_once = true}), "Value") == JsonValue(value);
}

// ---- files

bool IPFSDaemon::IsPinned(const std::string& multihash) {
    try {
        // A file of a shared directory is also pinned "indirectly", which cannot be undone for the file alone.
        const JsonValue answer = Ask({fmt::format("pin/ls?arg={}&type=recursive", Encode(multihash))});
        const JsonValue* keys = AsMap(answer).if_contains("Keys");
        if (!keys || !keys->is_object()) return false;
        // A single key is the one that was asked for, though the daemon may spell the multihash in another way.
        return keys->get_object().size() == 1 || keys->get_object().contains(multihash);
    } catch (const NetworkException& error) {
        if (Mentions(error, "is not pinned")) return false;
        throw;
    }
}

std::string IPFSDaemon::GetDaemonPath(const std::filesystem::path& path) const {
    std::optional<std::pair<std::filesystem::path, std::string>> match;
    for (const auto& [portable_location, translation] : service_->GetNoCopyPathTranslations()) {
        const std::filesystem::path location = ConvertPortablePathToAbsPath(portable_location);
        // One location may lie inside another.
        if (PathBeginsWith(path, location) && (!match || PathBeginsWith(location, match->first))) {
            match = {location, translation};
        }
    }
    constexpr const char* ADVICE = "Please check your IPFS path mappings under manage services!";
    if (!match) {
        throw DataMissing(fmt::format(
            "Could not figure out an ipfs absolute path for {}! Have new paths been added due to a database "
            "migration? {}",
            path.string(), ADVICE));
    }
    const auto& [location, translation] = *match;
    if (translation.empty()) {
        throw DataMissing(
            fmt::format("The path {} does not have an IPFS translation set! {}", location.string(), ADVICE));
    }
    return (translation / path.lexically_relative(location)).string();
}

std::string IPFSDaemon::PinFile(const Hash& hash, Mime mime) {
    const std::filesystem::path path = client_.files.GetFilePath(hash, mime);
    FormPart part{.name = "path", .path = path, .filename = hash.ToHex(), .content_type = mime_string_lookup[mime]};
    if (service_->UsesNoCopy()) {
        part.content_type = "application/octet-stream";
        part.headers = {{"Abspath", GetDaemonPath(path)}};
    }
    const std::string multihash =
        GetText(Ask({.command = service_->UsesNoCopy() ? "add?nocopy=true" : "add", .form = {part}}), "Hash");

    auto file_info = std::make_shared<FileInfoManager>(ReadMediaResult(client_.db, hash)->GetFileInfoManager());
    const ContentUpdate update(CONTENT_TYPE_FILES, CONTENT_UPDATE_ADD, FileRow{hash, file_info, {}, multihash});
    WriteContentUpdatesSynchronous(client_.db, {{service_->GetServiceKey(), {update}}});
    return multihash;
}

void IPFSDaemon::Unpin(const std::string& multihash) {
    if (IsPinned(multihash)) Send({fmt::format("pin/rm?arg={}", Encode(multihash))});
}

void IPFSDaemon::UnpinFile(const Hash& hash, const std::string& multihash) {
    Unpin(multihash);
    const ContentUpdate update(CONTENT_TYPE_FILES, CONTENT_UPDATE_DELETE, Hashes{hash});
    WriteContentUpdatesSynchronous(client_.db, {{service_->GetServiceKey(), {update}}});
}

void IPFSDaemon::DownloadFile(const std::string& multihash, const std::filesystem::path& destination) {
    Send({.command = fmt::format("cat?arg={}", Encode(multihash)), .only_try_once = true, .destination = destination});
}

// ---- directories

void IPFSDaemon::UnpinDirectory(const std::string& multihash) {
    Unpin(multihash);
    const ContentUpdate update(CONTENT_TYPE_DIRECTORIES, CONTENT_UPDATE_DELETE, DirectoryRow{{}, multihash, ""});
    WriteContentUpdatesSynchronous(client_.db, {{service_->GetServiceKey(), {update}}});
}

std::optional<std::string> IPFSDaemon::PinDirectory(std::vector<Hash> hashes, const std::string& note) {
    auto job_key = std::make_shared<JobKey>(JobKeyOptions{.pausable = true, .cancellable = true});
    job_key->SetVariable(popup_title, fmt::format("creating ipfs directory on {}", service_->GetName()));
    client_.publisher.pub(topic::message, job_key);
    ShowRequestsIn(job_key);
    ScopeExit finish([&] {
        job_key->DeleteVariable(popup_gauge_1);
        job_key->DeleteVariable(popup_network_job);
        job_key->Finish();
    });

    std::optional<std::string> result;
    auto pin = [&] {
        std::ranges::sort(hashes);
        const auto directory = BuildDirectory(hashes, *job_key);
        if (!directory) return job_key->SetVariable(popup_text_1, "cancelled!");
        Send({fmt::format("pin/add?arg={}", Encode(*directory))});

        const ContentUpdate update(CONTENT_TYPE_DIRECTORIES, CONTENT_UPDATE_ADD,
                                   DirectoryRow{{hashes.begin(), hashes.end()}, *directory, note});
        WriteContentUpdatesSynchronous(client_.db, {{service_->GetServiceKey(), {update}}});
        client_.publisher.pub(topic::service_updated, std::const_pointer_cast<ServiceIPFS>(service_));
        job_key->SetVariable(popup_text_1, "done!");
        job_key->SetVariable(popup_clipboard,
                             {"copy multihash to clipboard", service_->GetMultihashPrefix() + *directory});
        result = directory;
    };
    ReportErrors(pin, [&] {
        if (job_key->IsCancelled()) return job_key->SetVariable(popup_text_1, "cancelled!");
        ShowException();
        job_key->SetVariable(popup_text_1, "error");
        job_key->Cancel();
    });
    return result;
}

std::optional<std::string> IPFSDaemon::BuildDirectory(const std::vector<Hash>& hashes, JobKey& job_key) {
    const int64_t total = std::ssize(hashes);
    auto go_on = [&](const char* step, int64_t index) {
        if (job_key.WaitIfNeeded()) return false;
        job_key.SetVariable(popup_text_1,
                            fmt::format("{}: {}", step, ConvertValueRangeToPrettyString(index + 1, total)));
        job_key.SetVariable(popup_gauge_1, {index + 1, total});
        return true;
    };

    std::vector<std::pair<std::string, std::string>> names_and_multihashes;
    for (int64_t i = 0; i < total; ++i) {
        if (!go_on("ensuring files are pinned", i)) return std::nullopt;
        const Hash& hash = hashes[i];
        const auto media = ReadMediaResult(client_.db, hash);
        const Mime mime = media->GetMime();
        const auto stored = client_.db.Read(action::service_filenames, service_->GetServiceKey(), {hash});
        // The database keeps the multihash of a file that was unpinned.
        const bool is_pinned =
            !stored.empty() && media->GetLocationsManager()->current.contains(service_->GetServiceKey());
        names_and_multihashes.emplace_back(hash.ToHex() + mime_ext_lookup[mime],
                                           is_pinned ? stored[0] : PinFile(hash, mime));
    }

    const auto empty = AskObjectCommand("object/new?arg=unixfs-dir");
    std::string directory = empty ? GetText(*empty, "Hash") : EMPTY_DIRECTORY;
    for (int64_t i = 0; i < total; ++i) {
        if (!go_on("creating directory", i)) return std::nullopt;
        const auto& [name, multihash] = names_and_multihashes[i];
        directory = GetText(Ask({fmt::format("object/patch/add-link?arg={}&arg={}&arg={}", Encode(directory), name,
                                             Encode(multihash))}),
                            "Hash");
    }
    return directory;
}

// ---- importing

JsonList IPFSDaemon::GetLinks(const std::string& multihash) {
    const std::string argument = Encode(multihash);
    auto object = AskObjectCommand(fmt::format("object/links?arg={}", argument));
    if (!object) object = At(At(Ask({fmt::format("ls?arg={}", argument)}), "Objects"), 0);
    const JsonValue* links = AsMap(*object).if_contains("Links");
    return links && !links->is_null() ? AsList(*links) : JsonList();
}

URLTree IPFSDaemon::ConvertMultihashToURLTree(std::string name, std::optional<int64_t> size,
                                              const std::string& multihash, int depth) {
    if (popup_->WaitIfNeeded()) throw CancelledException("cancelled!");
    if (depth > MAX_DIRECTORY_DEPTH) throw ServerException("The directory is nested too deeply!");
    const JsonList links = GetLinks(multihash);

    // A large file has links too, to its pieces, but they have no names.
    URLTree tree{.name = std::move(name), .size = size};
    if (std::ranges::all_of(links, [](const JsonValue& link) { return GetText(link, "Name").empty(); })) {
        tree.url = fmt::format("{}cat?arg={}", api_base_url_, Encode(multihash));
        return tree;
    }
    int64_t total_size = 0;
    for (const JsonValue& link : links) {
        const int64_t link_size = std::max<int64_t>(FromJson<int64_t>(At(link, "Size")), 0);
        const URLTree& child = tree.children.emplace_back(
            ConvertMultihashToURLTree(GetText(link, "Name"), link_size, GetText(link, "Hash"), depth + 1));
        total_size += std::min(child.size.value_or(0), INT64_MAX - total_size);
    }
    // "ls" says that a directory has no bytes of its own.
    if (tree.size.value_or(0) == 0) tree.size = total_size;
    return tree;
}

void IPFSDaemon::ImportFile(const std::string& multihash, bool silent, const ChooseURLs& choose) {
    auto job_key = std::make_shared<JobKey>(JobKeyOptions{.pausable = true, .cancellable = true});
    job_key->SetVariable(popup_text_1, "Looking up multihash information");
    if (!silent) client_.publisher.pub(topic::message, job_key);
    ShowRequestsIn(job_key);
    ScopeExit finish([&] { job_key->Finish(); });

    auto fail = [&](const std::string& text) {
        if (silent) throw NetworkException(text);
        job_key->SetVariable(popup_text_1, text);
    };
    URLTree tree;
    try {
        ScopeExit hide_request([&] { job_key->DeleteVariable(popup_network_job); });
        tree = ConvertMultihashToURLTree(multihash, std::nullopt, multihash);
    } catch (const CancelledException&) {
        return fail("cancelled!");
    } catch (const NotFoundException&) {
        return fail(fmt::format("Failed to find multihash information for \"{}\"!", multihash));
    } catch (const NetworkException& error) {
        return fail(fmt::format("IPFS Error: \"{}\"!", error.what()));
    }
    const NetworkJobFactory make_job = [this](const std::string& url, NetworkJobArguments arguments) {
        return MakeJob(method_, url, std::move(arguments));
    };
    if (tree.url) return THREADDownloadURL(job_key, *tree.url, multihash, make_job);

    job_key->SetVariable(popup_text_1, "Waiting for user selection");
    const std::vector<std::string> urls = choose ? choose(tree) : std::vector<std::string>();
    if (urls.empty()) return job_key->Delete();
    THREADDownloadURLs(job_key, urls, multihash, make_job);
}

}  // namespace tarvel::client
