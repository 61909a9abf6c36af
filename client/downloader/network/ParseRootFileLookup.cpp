#include "client/downloader/network/ParseRootFileLookup.h"

#include <fstream>

#include <fmt/format.h>

#include "client/downloader/domains/URLTools.h"
#include "client/downloader/network/NetworkEngine.h"
#include "client/downloader/network/NetworkJob.h"
#include "client/media/db_actions/FileActions.h"
#include "client/media/results/MediaResult.h"
#include "client/media/store/ClientFilesManager.h"
#include "foundation/base/ScopeExit.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/PercentEncoding.h"
#include "foundation/base/text/Print.h"
#include "foundation/runtime/database/TarvelDB.h"

namespace tarvel::client {

namespace {

Bytes ReadUpload(const std::filesystem::path& path) {
    const uintmax_t size = std::filesystem::file_size(path);
    if (size > MAX_PARSED_SIZE) throw SizeException("That file is too large to be sent as a form field!");
    std::string content(size, '\0');
    if (!std::ifstream(path, std::ios::binary).read(content.data(), std::ssize(content))) {
        throw FileMissingException(fmt::format("Could not read {}!", path.string()));
    }
    return Bytes(std::move(content));
}

}  // namespace

ParseRootFileLookup::ParseRootFileLookup(std::string name) : Serialisable(std::move(name)) {}

ParseRootFileLookup::ParseRootFileLookup(std::string name, Fields fields)
    : Serialisable(std::move(name)), fields_(std::move(fields)) {}

FileIdentifier ParseRootFileLookup::ConvertMediaToFileIdentifier(const MediaResult& media, TarvelDB& db,
                                                                 ClientFilesManager& files) const {
    auto read_hash = [&](const std::string& hash_type) {
        const std::vector<Bytes> hashes =
            db.Read(action::file_hashes, std::vector{media.GetHash()}, "sha256", hash_type);
        if (hashes.empty()) {
            throw DataMissing(fmt::format("I do not know that file's {} hash, so I cannot look it up!", hash_type));
        }
        return hashes.front();
    };
    switch (fields_.file_identifier_type) {
        case FILE_IDENTIFIER_TYPE_SHA256:
            return media.GetHash();
        case FILE_IDENTIFIER_TYPE_MD5:
            return read_hash("md5");
        case FILE_IDENTIFIER_TYPE_SHA1:
            return read_hash("sha1");
        case FILE_IDENTIFIER_TYPE_SHA512:
            return read_hash("sha512");
        case FILE_IDENTIFIER_TYPE_FILE:
            try {
                return files.GetFilePath(media.GetHash(), media.GetMime()).string();
            } catch (const FileMissingException&) {
                throw FileMissingException("That file is not in the database's local files, so I cannot look it up!");
            }
        default:
            throw TarvelException("Cannot convert media to file identifier--this script takes user input!");
    }
}

ParseResults ParseRootFileLookup::DoQuery(NetworkEngine& engine, JobKey& job_key,
                                          const FileIdentifier& identifier) const {
    ScopeExit finish([&] { job_key.Finish(); });
    try {
        return Parse(engine, job_key, FetchParsingText(engine, job_key, identifier));
    } catch (const NetworkException&) {
        return {};  // FetchParsingText has set the status
    } catch (const CancelledException&) {
        job_key.SetVariable(script_status, "Cancelled!");
        return {};
    }
}

std::string ParseRootFileLookup::FetchParsingText(NetworkEngine& engine, JobKey& job_key,
                                                  const FileIdentifier& identifier) const {
    const NetworkJobPtr job = MakeJob(job_key, identifier);
    job->OverrideBandwidth();
    engine.AddJob(job);
    job_key.SetVariable(script_gauge, {});  // under way
    const ScopeExit answered([&] { job_key.DeleteVariable(script_gauge); });
    try {
        job->WaitUntilDone(&job_key);
    } catch (const NotFoundException&) {
        job_key.SetVariable(script_status, "404 - nothing found");
        throw;
    } catch (const NetworkException&) {
        job_key.SetVariable(script_status, "Network error!");
        ShowException();
        throw;
    }
    if (job_key.IsCancelled()) throw CancelledException("Job was cancelled.");
    return job->GetContentText();
}

NetworkJobPtr ParseRootFileLookup::MakeJob(JobKey& job_key, const FileIdentifier& identifier) const {
    const bool sends_file = fields_.file_identifier_type == FILE_IDENTIFIER_TYPE_FILE;
    if (fields_.query_type != POST) {
        if (sends_file) throw TarvelException("Cannot have a file as an argument on a GET query!");
        const std::string url = fmt::format("{}?{}", fields_.url, WriteArguments(identifier));
        job_key.SetVariable(script_status, fmt::format("fetching {}", url));
        job_key.AddURL(url);
        return std::make_shared<NetworkJob>("GET", url);
    }

    job_key.SetVariable(script_status, sends_file ? "uploading file" : "uploading identifier");
    if (sends_file && !fields_.file_identifier_string_converter.MakesChanges()) {
        std::vector<FormPart> parts;
        for (const auto& [name, value] : fields_.static_args) parts.push_back({name, value, {}, {}, {}});
        parts.push_back({fields_.file_identifier_arg_name, {}, std::get<std::string>(identifier), {}, {}});
        auto job = std::make_shared<NetworkJob>("POST", fields_.url);
        job->SetFiles(std::move(parts));
        return job;
    }

    NetworkJobArguments request;
    request.body = WriteArguments(sends_file ? ReadUpload(std::get<std::string>(identifier)) : identifier);
    return std::make_shared<NetworkJob>("POST", fields_.url, std::move(request));
}

std::string ParseRootFileLookup::WriteArguments(const ParsedValue& identifier) const {
    // In a GET, what the script's author typed is already part of a URL.
    auto encode_typed = [this](const std::string& text) {
        return fields_.query_type == POST ? PercentEncode(text, "") : text;
    };
    QueryDict arguments;
    for (const auto& [name, value] : fields_.static_args) arguments[encode_typed(name)] = encode_typed(value);
    arguments[encode_typed(fields_.file_identifier_arg_name)] =
        std::visit([](const auto& value) { return PercentEncode({value.data(), value.size()}, ""); },
                   fields_.file_identifier_string_converter.Convert(identifier));
    return ConvertQueryDictToText(arguments);
}

ParseResults ParseRootFileLookup::Parse(NetworkEngine& engine, JobKey& job_key, const std::string& text) const {
    ParseResults results = ParseLookupNodes(fields_.children, engine, job_key, text, fields_.url);
    job_key.SetVariable(script_status, results.empty()
                                           ? "Did not find anything."
                                           : fmt::format("Found {} rows.", ToHumanInt(std::ssize(results))));
    return results;
}

std::array<std::string, 4> ParseRootFileLookup::ToPrettyStrings() const {
    return {name_, query_type_string_lookup[fields_.query_type], "File Lookup",
            ConvertParsableContentToPrettyString(GetParsableContent())};
}

JsonValue ParseRootFileLookup::GetSerialisableInfo() const {
    return ToJsonList(fields_.url, fields_.query_type, fields_.file_identifier_type,
                      fields_.file_identifier_string_converter, fields_.file_identifier_arg_name, fields_.static_args,
                      fields_.children);
}

void ParseRootFileLookup::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    ReadJsonList(info, fields_.url, fields_.query_type, fields_.file_identifier_type,
                 fields_.file_identifier_string_converter, fields_.file_identifier_arg_name, fields_.static_args,
                 fields_.children);
}

std::pair<int, JsonValue> ParseRootFileLookup::UpdateSerialisableInfo(int version, JsonValue old_info) {
    if (version != 1) return Serialisable::UpdateSerialisableInfo(version, std::move(old_info));
    const auto encoding = FromJson<Encoding>(At(old_info, 3));
    std::vector<StringTransformation> steps;
    if (encoding == ENCODING_HEX) steps.push_back({STRING_TRANSFORMATION_ENCODE, "hex"});
    if (encoding == ENCODING_BASE64) steps.push_back({STRING_TRANSFORMATION_ENCODE, "base64"});
    old_info.get_array()[3] = ToJson(StringConverter(std::move(steps), "some hash bytes"));
    return {2, std::move(old_info)};
}

}  // namespace tarvel::client
