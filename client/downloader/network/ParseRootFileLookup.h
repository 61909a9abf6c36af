#pragma once

#include <array>
#include <string>

#include "client/downloader/network/LookupNode.h"

namespace tarvel {
class TarvelDB;
}

namespace tarvel::client {

class ClientFilesManager;
class MediaResult;

enum FileIdentifierType : int {
    FILE_IDENTIFIER_TYPE_FILE = 0,
    FILE_IDENTIFIER_TYPE_MD5 = 1,
    FILE_IDENTIFIER_TYPE_SHA1 = 2,
    FILE_IDENTIFIER_TYPE_SHA256 = 3,
    FILE_IDENTIFIER_TYPE_SHA512 = 4,
    FILE_IDENTIFIER_TYPE_USER_INPUT = 5,
};
inline constexpr TextLookup<FileIdentifierType, 6> file_identifier_string_lookup{{{
    {FILE_IDENTIFIER_TYPE_FILE, "the actual file (POST only)"},
    {FILE_IDENTIFIER_TYPE_MD5, "md5 hash"},
    {FILE_IDENTIFIER_TYPE_SHA1, "sha1 hash"},
    {FILE_IDENTIFIER_TYPE_SHA256, "sha256 hash"},
    {FILE_IDENTIFIER_TYPE_SHA512, "sha512 hash"},
    {FILE_IDENTIFIER_TYPE_USER_INPUT, "custom user input"},
}}};

// A hash as bytes; a file's path or what the user typed as text.
using FileIdentifier = ParsedValue;

// A file lookup script: asks a web service what it knows about one file. The job key shows its progress in
// `script_status` and collects the URLs that it visits.
//
// Const operations are thread-safe. Those that take the engine or the database wait for it: call them on a worker.
class ParseRootFileLookup : public SerialisableNamed<ParseRootFileLookup, SERIALISABLE_TYPE_PARSE_ROOT_FILE_LOOKUP, 2> {
public:
    struct Fields {
        std::string url = {};
        QueryType query_type = GET;
        FileIdentifierType file_identifier_type = FILE_IDENTIFIER_TYPE_MD5;
        StringConverter file_identifier_string_converter = {};
        std::string file_identifier_arg_name = {};
        TextMap static_args = {};
        LookupNodes children = {};
    };

    explicit ParseRootFileLookup(std::string name);
    ParseRootFileLookup(std::string name, Fields fields);

    bool UsesUserInput() const { return fields_.file_identifier_type == FILE_IDENTIFIER_TYPE_USER_INPUT; }
    // Throws an error for the user when the hash is unknown, the file is not local, or the script takes user input.
    FileIdentifier ConvertMediaToFileIdentifier(const MediaResult& media, TarvelDB& db,
                                                ClientFilesManager& files) const;

    // The whole lookup; it finishes the job key. A network error or a cancel gives no results. Other errors are thrown.
    ParseResults DoQuery(NetworkEngine& engine, JobKey& job_key, const FileIdentifier& identifier) const;
    // Its two halves, which also throw network errors and CancelledException.
    std::string FetchParsingText(NetworkEngine& engine, JobKey& job_key, const FileIdentifier& identifier) const;
    ParseResults Parse(NetworkEngine& engine, JobKey& job_key, const std::string& text) const;

    ParsableContents GetParsableContent() const { return GetParsableContentOfNodes(fields_.children); }
    void SetChildren(LookupNodes children) { fields_.children = std::move(children); }
    std::array<std::string, 4> ToPrettyStrings() const;  // name, "GET" or "POST", "File Lookup", a summary
    const Fields& ToTuple() const { return fields_; }

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;
    std::pair<int, JsonValue> UpdateSerialisableInfo(int version, JsonValue old_info) override;

private:
    std::shared_ptr<NetworkJob> MakeJob(JobKey& job_key, const FileIdentifier& identifier) const;
    std::string WriteArguments(const ParsedValue& identifier) const;

    Fields fields_;
};

}  // namespace tarvel::client
