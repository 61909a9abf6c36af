#include "client/media/export/ManualExport.h"

#include <fmt/format.h>

#include "client/core/tag_rules/TagRules.h"
#include "client/media/export/DriveNames.h"
#include "client/media/export/ExportFolder.h"
#include "client/media/export/ExportSafety.h"
#include "client/media/results/MediaResult.h"
#include "foundation/base/BigJobPauser.h"
#include "foundation/base/ReportErrors.h"
#include "foundation/base/model/Constants.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Text.h"
#include "foundation/files/reading/Sha256.h"
#include "foundation/runtime/system/FileCopies.h"
#include "foundation/runtime/system/Paths.h"
#include "foundation/runtime/threads/ThreadShutdown.h"

namespace tarvel::client {

namespace fs = std::filesystem;

namespace {

fs::path GetTextPath(const fs::path& destination) {
    return destination.string() + ".txt";
}

bool Exists(const fs::path& path) {
    return fs::exists(fs::symlink_status(path));
}

// Compares the content, since scans and icons often have one size and time. A copy that is known, and has not changed
// since, is not read again.
bool IsCopyOf(const fs::path& path, const fs::path& stored_file, const Hash& hash,
              std::map<fs::path, FileStamp>& known_copies) {
    const auto known = known_copies.find(path);
    if (known != known_copies.end() && known->second == FileStamp(path)) return true;
    if (!HasContent(path, fs::file_size(stored_file), hash)) return false;
    known_copies.insert_or_assign(path, FileStamp(path));
    return true;
}

}  // namespace

std::optional<std::string> ManualExport::Run(const Tools& tools, const MayReplace& may_replace,
                                             const std::function<void(const std::string&)>& report) {
    if (delete_afterwards) {
        const ExportFolder folder({}, {.path = paths.GetFolder(), .delete_from_client_after_export = true});
        CheckClaims(folder.GetClaims(), {GetLibraryClaims(tools.store, tools.options),
                                         ReadFolderClaims(tools.db, SERIALISABLE_TYPE_EXPORT_FOLDER),
                                         ReadFolderClaims(tools.db, SERIALISABLE_TYPE_IMPORT_FOLDER)});
        symlinks = false;
    }
    MakeSureDirectoryExists(paths.GetFolder());
    report("checking");
    for (File& file : files) {
        if (!file.destination.empty() && paths.IsInFolder(file.destination))
            file.destination = TakePathOnDrive(file.destination, *file.media, paths);
    }
    Found found = delete_afterwards || symlinks ? Found() : AskAboutOtherFiles(tools, may_replace);

    std::optional<std::string> failure;
    std::vector<ExportedFile> exported;
    BigJobPauser pauser;
    for (const File& file : files) {
        CheckIfThreadShuttingDown();
        report(ConvertValueRangeToPrettyString(std::ssize(exported) + 1, std::ssize(files)));
        ReportErrors([&] { exported.push_back(ExportFile(file, tools, found)); },
                     [&] {
                         PrintException();
                         failure =
                             fmt::format("Encountered a problem while attempting to export file with index {}:\n\n{}",
                                         file.index + 1, DescribeError().text);
                     });
        if (failure) break;
        pauser.Pause();
    }

    if (delete_afterwards) {
        report("deleting");
        DeleteExportedFiles(tools.db, paths.GetFolder(), exported,
                            fmt::format("Deleted after manual export to \"{}\".", paths.GetFolder().string()));
    } else if (!exported.empty() && !symlinks) {
        report("writing to the drive");
        const std::vector<Path> lost = SyncExportedFiles(paths.GetFolder(), exported);
        if (!lost.empty() && !failure) failure = DescribeLostCopies(lost);
    }
    return failure;
}

ManualExport::Content ManualExport::ReadContent(const MediaResult& media, const Tools& tools) const {
    Content content{tools.store.GetFilePath(media.GetHash(), media.GetMime()), media.GetHash(), {}};
    if (txt_tag_service_keys.empty()) return content;
    TagRules::Tags all_tags;
    for (const ServiceKey& service_key : txt_tag_service_keys) {
        TagRules::Tags tags;
        for (const TagText& tag : media.GetTagsManager()->GetCurrent(service_key)) tags.insert(tag.str());
        all_tags.merge(tools.rules.FilterCensoredTags(service_key, tools.rules.CollapseTags(service_key, tags)));
    }
    content.tags = Bytes(JoinTexts(all_tags, PLATFORM_WINDOWS ? "\r\n" : "\n"));
    return content;
}

ManualExport::Found ManualExport::AskAboutOtherFiles(const Tools& tools, const MayReplace& may_replace) {
    Found found;
    std::set<Path>& others = found.replaceable;
    for (const File& file : files) {
        CheckIfThreadShuttingDown();
        const Path& path = file.destination;
        if (!paths.IsInFolder(path) || (!Exists(path) && !Exists(GetTextPath(path)))) continue;
        // A failure comes again in its turn.
        LogErrors([&] { others.merge(FindOthers(path, ReadContent(*file.media, tools), found.copies)); });
    }
    std::erase_if(others, [](const Path& path) { return fs::is_directory(fs::symlink_status(path)); });
    if (!others.empty() && !may_replace(others)) others.clear();
    return found;
}

std::set<fs::path> ManualExport::FindOthers(const Path& destination, const Content& content,
                                            std::map<Path, FileStamp>& copies) const {
    std::set<Path> others;
    if (Exists(destination)) {
        std::error_code no_link;
        const bool is_same = symlinks ? fs::read_symlink(destination, no_link) == content.stored_file
                                      : IsCopyOf(destination, content.stored_file, content.hash, copies);
        if (!is_same) others.insert(destination);
    }
    const Path text_path = GetTextPath(destination);
    if (content.tags && Exists(text_path) && !HasContent(text_path, content.tags->size(), GetSHA256(*content.tags)))
        others.insert(text_path);
    return others;
}

ExportedFile ManualExport::ExportFile(const File& file, const Tools& tools, Found& found) {
    const MediaResult& media = *file.media;
    Path destination = file.destination.empty() ? paths.TakeFreePath(media) : file.destination;
    if (!paths.IsInFolder(destination)) {
        throw TarvelException(
            fmt::format("It seems a destination path was above the main export directory! The file was \"{}\" and its "
                        "destination path was \"{}\".",
                        media.GetHash().ToHex(), destination.string()));
    }
    if (destination.parent_path() != paths.GetFolder()) MakeSureDirectoryExists(destination.parent_path());

    const Content content = ReadContent(media, tools);
    std::set<Path> others = FindOthers(destination, content, found.copies);
    while (!std::ranges::includes(found.replaceable, others)) {
        destination = TakeFreePathOnDrive(media, paths);
        others = FindOthers(destination, content, found.copies);
    }
    const auto must_write = [&](const Path& path) { return !Exists(path) || others.contains(path); };
    const bool is_new = must_write(destination);
    if (symlinks) {
        if (!Exists(destination)) fs::create_symlink(content.stored_file, destination);
    } else if (is_new) {
        CopyFile(content.stored_file, destination, OnDisk::SOON);
        MakeFileWritable(destination);
    }
    if (content.tags && must_write(GetTextPath(destination))) {
        WriteFile(GetTextPath(destination), *content.tags, OnDisk::LATER);
        MakeFileWritable(GetTextPath(destination));
    }
    return {media.GetHash(), content.stored_file, destination, is_new};
}

}  // namespace tarvel::client
