#include "client/core/import_options/FileImportOptions.h"

#include <vector>

#include <fmt/format.h>

#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

void FileImportOptions::CheckFileIsValid(int64_t size, Mime mime, std::optional<int64_t> width,
                                         std::optional<int64_t> height) const {
    const std::string file_was = fmt::format("File was {} but the ", ToHumanBytes(size));
    if (min_size && size < *min_size) {
        throw SizeException(fmt::format("{}lower limit is {}.", file_was, ToHumanBytes(min_size)));
    }
    if (max_size && size > *max_size) {
        throw SizeException(fmt::format("{}upper limit is {}.", file_was, ToHumanBytes(max_size)));
    }
    if (mime == IMAGE_GIF && max_gif_size && size > *max_gif_size) {
        throw SizeException(fmt::format("{}upper limit for gifs is {}.", file_was, ToHumanBytes(max_gif_size)));
    }

    auto fail = [&](const char* limit_name, const Resolution& limit) {
        auto write = [](std::optional<int64_t> length) { return length ? ToHumanInt(*length) : "unknown"; };
        throw SizeException(fmt::format("File had resolution {}x{} but the {} limit is {}", write(width), write(height),
                                        limit_name, ConvertResolutionToPrettyString(limit)));
    };
    if (min_resolution && ((width && *width < min_resolution->first) || (height && *height < min_resolution->second))) {
        fail("lower", *min_resolution);
    }
    if (max_resolution && ((width && *width > max_resolution->first) || (height && *height > max_resolution->second))) {
        fail("upper", *max_resolution);
    }
}

void FileImportOptions::CheckNetworkDownload(std::optional<Mime> possible_mime, int64_t num_bytes,
                                             bool is_complete_file_size) const {
    const std::string download_was = fmt::format(
        "Download was {}{} but the ", is_complete_file_size ? "apparently " : "at least ", ToHumanBytes(num_bytes));
    if (possible_mime == IMAGE_GIF && max_gif_size && num_bytes > *max_gif_size) {
        throw SizeException(fmt::format("{}upper limit for gifs is {}.", download_was, ToHumanBytes(max_gif_size)));
    }
    if (max_size && num_bytes > *max_size) {
        throw SizeException(fmt::format("{}upper limit is {}.", download_was, ToHumanBytes(max_size)));
    }
    if (is_complete_file_size && min_size && num_bytes < *min_size) {
        throw SizeException(fmt::format("{}lower limit is {}.", download_was, ToHumanBytes(min_size)));
    }
}

std::string FileImportOptions::GetSummary() const {
    std::vector<std::string> statements;
    if (exclude_deleted) statements.push_back("excluding previously deleted");
    if (!allow_decompression_bombs) statements.push_back("excluding decompression bombs");
    if (min_size) statements.push_back("excluding < " + ToHumanBytes(min_size));
    if (max_size) statements.push_back("excluding > " + ToHumanBytes(max_size));
    if (max_gif_size) statements.push_back("excluding gifs > " + ToHumanBytes(max_gif_size));
    auto write = [](const Resolution& size) {
        return fmt::format("( {} x {} )", ToHumanInt(size.first), ToHumanInt(size.second));
    };
    if (min_resolution) statements.push_back("excluding < " + write(*min_resolution));
    if (max_resolution) statements.push_back("excluding > " + write(*max_resolution));
    if (automatic_archive) statements.push_back("automatically archiving");

    std::vector<std::string> presented;
    if (presentation.new_files) presented.push_back("new");
    if (presentation.inbox) presented.push_back("already in inbox");
    if (presentation.archive) presented.push_back("already in archive");
    if (presented.empty()) {
        statements.push_back("not presenting any files");
    } else if (presented.size() == 3) {
        statements.push_back("presenting all files");
    } else {
        statements.push_back(fmt::format("presenting {} files", JoinTexts(presented, ", ")));
    }
    return JoinTexts(statements, "\n");
}

JsonValue FileImportOptions::GetSerialisableInfo() const {
    return ToJsonList(
        ToJsonList(exclude_deleted, do_not_check_known_urls_before_importing, do_not_check_hashes_before_importing,
                   allow_decompression_bombs, min_size, max_size, max_gif_size, min_resolution, max_resolution),
        ToJsonList(automatic_archive, associate_source_urls), presentation);
}

void FileImportOptions::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    JsonValue pre_import, post_import;
    ReadJsonList(info, pre_import, post_import, presentation);
    ReadJsonList(pre_import, exclude_deleted, do_not_check_known_urls_before_importing,
                 do_not_check_hashes_before_importing, allow_decompression_bombs, min_size, max_size, max_gif_size,
                 min_resolution, max_resolution);
    ReadJsonList(post_import, automatic_archive, associate_source_urls);
}

std::pair<int, JsonValue> FileImportOptions::UpdateSerialisableInfo(int version, JsonValue old_info) {
    switch (version) {
        case 1: {  // gained what to present
            JsonList info = AsList(old_info);
            for (bool present : {true, false, false}) info.push_back(present);
            return {2, std::move(info)};
        }
        case 2: {  // in groups, with upper limits
            JsonValue archive, excluded, smallest, resolution;
            NewInboxArchive presented;
            ReadJsonList(old_info, archive, excluded, smallest, resolution, presented.new_files, presented.inbox,
                         presented.archive);
            return {3,
                    ToJsonList(ToJsonList(excluded, false, smallest, std::nullopt, 33554432, resolution, std::nullopt),
                               archive, presented)};
        }
        case 3: {  // gained what to check before importing, and the source URLs
            JsonValue pre_import, archive, presented;
            ReadJsonList(old_info, pre_import, archive, presented);
            JsonList checks = AsList(pre_import);
            if (checks.empty()) ThrowWrongJsonKind("the conditions of an import", old_info);
            checks.insert(checks.begin() + 1, {false, false});
            return {4, ToJsonList(JsonValue(std::move(checks)), ToJsonList(archive, true), presented)};
        }
        default:
            return Serialisable::UpdateSerialisableInfo(version, std::move(old_info));
    }
}

}  // namespace tarvel::client
