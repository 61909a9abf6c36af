#include "client/media/export/ManualExport.h"

#include <fmt/format.h>

#include "client/core/tag_rules/TagRules.h"
#include "client/media/export/ExportSafety.h"
#include "client/media/results/MediaResult.h"
#include "client/media/store/ClientFilesManager.h"
#include "foundation/base/BigJobPauser.h"
#include "foundation/base/ReportErrors.h"
#include "foundation/base/model/Constants.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Text.h"
#include "foundation/runtime/system/FileCopies.h"
#include "foundation/runtime/system/Paths.h"
#include "foundation/runtime/threads/ThreadShutdown.h"

namespace tarvel::client {

namespace fs = std::filesystem;

std::optional<std::string> ManualExport::Run(TarvelDB& db, ClientFilesManager& store, const TagRules& rules,
                                             const std::function<void(const std::string&)>& report) {
    if (delete_afterwards) CheckFolderMayKeepOnlyCopies(paths.GetFolder(), store);
    MakeSureDirectoryExists(paths.GetFolder());

    std::optional<std::string> failure;
    std::vector<Hash> exported;
    BigJobPauser pauser;
    for (const File& file : files) {
        CheckIfThreadShuttingDown();
        report(ConvertValueRangeToPrettyString(std::ssize(exported) + 1, std::ssize(files)));
        ReportErrors([&] { ExportFile(file, store, rules); },
                     [&] {
                         PrintException();
                         failure =
                             fmt::format("Encountered a problem while attempting to export file with index {}:\n\n{}",
                                         file.index + 1, DescribeError().trace);
                     });
        if (failure) break;
        exported.push_back(file.media->GetHash());
        pauser.Pause();
    }

    if (delete_afterwards) {
        report("deleting");
        DeleteExportedFiles(db, paths.GetFolder(), exported,
                            fmt::format("Deleted after manual export to \"{}\".", paths.GetFolder().string()));
    }
    return failure;
}

void ManualExport::ExportFile(const File& file, ClientFilesManager& store, const TagRules& rules) {
    const MediaResult& media = *file.media;
    fs::path destination = file.destination.empty() ? paths.TakeFreePath(media) : file.destination;
    if (!paths.IsInFolder(destination)) {
        throw TarvelException(
            fmt::format("It seems a destination path was above the main export directory! The file was \"{}\" and its "
                        "destination path was \"{}\".",
                        media.GetHash().ToHex(), destination.string()));
    }
    if (destination.parent_path() != paths.GetFolder()) MakeSureDirectoryExists(destination.parent_path());

    const fs::path source = store.GetFilePath(media.GetHash(), media.GetMime());
    if (delete_afterwards) {
        destination = CopyWithoutOverwriting(source, media, destination, paths);
    } else if (symlinks) {
        if (std::error_code error; fs::read_symlink(destination, error) != source)
            fs::create_symlink(source, destination);
    } else if (fs::is_symlink(destination) || !HaveSameSizeAndTime(source, destination)) {
        CopyFile(source, destination, OnDisk::LATER);
    }
    MakeFileWritable(destination);
    if (!txt_tag_service_keys.empty()) WriteTextFile(media, destination, rules);
}

void ManualExport::WriteTextFile(const MediaResult& media, const fs::path& destination, const TagRules& rules) const {
    TagRules::Tags all_tags;
    for (const ServiceKey& service_key : txt_tag_service_keys) {
        TagRules::Tags tags;
        for (const TagText& tag : media.GetTagsManager()->GetCurrent(service_key)) tags.insert(tag.str());
        all_tags.merge(rules.FilterCensoredTags(service_key, rules.CollapseTags(service_key, tags)));
    }
    const fs::path path = destination.string() + ".txt";
    WriteFile(path, Bytes(JoinTexts(all_tags, PLATFORM_WINDOWS ? "\r\n" : "\n")), OnDisk::LATER);
    MakeFileWritable(path);
}

}  // namespace tarvel::client
