#include "client/gui/manage/tags/MigrationRules.h"

#include <fmt/format.h>

#include "client/core/ClientConstants.h"
#include "client/media/migration/MigrationDestinations.h"
#include "client/media/migration/MigrationSources.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/runtime/system/Paths.h"

namespace tarvel::client {

namespace {

namespace fs = std::filesystem;

const char* GetActionPhrase(ContentUpdateAction action) {
    switch (action) {
        case CONTENT_UPDATE_DELETE:
            return "deleting them from";
        case CONTENT_UPDATE_CLEAR_DELETE_RECORD:
            return "clearing their deletion record from";
        case CONTENT_UPDATE_PEND:
            return "pending them to";
        case CONTENT_UPDATE_PETITION:
            return "petitioning them from";
        default:
            return "adding them to";
    }
}

// Opening a missing or empty file would make an archive of it.
bool HasContent(const fs::path& path) {
    std::error_code error;
    return fs::exists(path, error) && !(fs::is_regular_file(path, error) && fs::is_empty(path, error));
}

// Returns what `read` gets from the archive. Any failure becomes a veto that begins with `message`.
template <class Archive, class Read>
auto ReadArchive(const fs::path& path, std::string_view message, const Read& read) {
    try {
        if (!HasContent(path)) throw DataMissing("The file is missing or empty.");
        Archive archive(path.string());
        return read(archive);
    } catch (const std::exception& error) {
        throw VetoException(fmt::format("{} {}", message, error.what()));
    }
}

std::optional<TagPairType> ReadPairType(const fs::path& path) {
    return ReadArchive<TarvelTagPairArchive>(path, "Could not load that file as a Tarvel Tag Pair Archive!",
                                             [](auto& archive) { return archive.GetPairType(); });
}

void CheckPairType(std::optional<TagPairType> pair_type, ContentType content_type) {
    const bool parents = content_type == CONTENT_TYPE_TAG_PARENTS;
    if (pair_type != (parents ? TAG_PAIR_TYPE_PARENTS : TAG_PAIR_TYPE_SIBLINGS)) {
        throw VetoException(
            fmt::format("This Tarvel Tag Pair Archive is not a tag {} archive!", parents ? "parents" : "siblings"));
    }
}

}  // namespace

std::vector<ContentUpdateAction> MigrationPlan::GetPossibleActions() const {
    if (!destination.service) return {CONTENT_UPDATE_ADD};
    const bool same = source.service && source.service->key == destination.service->key;
    const bool pushing_existing = same && statuses.contains(CONTENT_STATUS_CURRENT);
    const bool pushing_deleted = same && statuses.contains(CONTENT_STATUS_DELETED);
    const bool local = destination.service->type == LOCAL_TAG;

    std::vector<ContentUpdateAction> actions;
    if (!pushing_existing) actions.push_back(local ? CONTENT_UPDATE_ADD : CONTENT_UPDATE_PEND);
    if (!pushing_deleted) actions.push_back(local ? CONTENT_UPDATE_DELETE : CONTENT_UPDATE_PETITION);
    if (local && !pushing_existing && content_type == CONTENT_TYPE_MAPPINGS)
        actions.push_back(CONTENT_UPDATE_CLEAR_DELETE_RECORD);
    return actions;
}

void MigrationPlan::Check() const {
    for (const auto& [end, role] : {std::pair{&destination, "destination"}, {&source, "source"}}) {
        if (end->service || !end->archive_path.empty()) continue;
        throw VetoException(fmt::format("Please set a path for the {} Tarvel Tag {}Archive.", role,
                                        content_type == CONTENT_TYPE_MAPPINGS ? "" : "Pair "));
    }
    if (!source.service && !destination.service &&
        (source.archive_path == destination.archive_path ||
         PathsAreSame(source.archive_path, destination.archive_path))) {
        throw VetoException("The source and the destination are the same file. Please choose another destination.");
    }
}

std::string MigrationPlan::GetTitle() const {
    std::string files;
    if (content_type == CONTENT_TYPE_MAPPINGS) {
        files = hashes ? fmt::format(" for {}", ToHumanCount(std::ssize(*hashes), "file"))
                : file_service.key == COMBINED_FILE_SERVICE_KEY
                    ? " for all known files"
                    : fmt::format(" for files in \"{}\"", file_service.name);
    }
    return fmt::format("taking {} {} from \"{}\"{} and {} \"{}\"", GetMigrationStatusesText(statuses),
                       content_type_string_lookup[content_type], source.GetName(), files, GetActionPhrase(action),
                       destination.GetName());
}

MigrationJob MigrationPlan::MakeJob(TarvelDB& db, Publisher& publisher) const {
    if (content_type == CONTENT_TYPE_MAPPINGS) {
        const HashType hash_type = destination.service ? HASH_TYPE_SHA256 : archive_hash_type;
        const MigrationMappingsFilter filter{file_service.key, std::string(hash_type_to_str_lookup[hash_type]), hashes,
                                             tag_filter};
        std::shared_ptr<MigrationSource<MigrationMapping>> from;
        std::shared_ptr<MigrationDestination<MigrationMapping>> to;
        if (source.service) {
            from = std::make_shared<MigrationSourceTagServiceMappings>(db, *source.service, filter, statuses);
        } else {
            from = std::make_shared<MigrationSourceTTA>(db, source.archive_path, filter);
        }
        if (destination.service) {
            to = std::make_shared<MigrationDestinationTagServiceMappings>(db, publisher, *destination.service, action);
        } else {
            to = std::make_shared<MigrationDestinationTTA>(destination.archive_path, hash_type);
        }
        return {publisher, GetTitle(), from, to};
    }

    std::shared_ptr<MigrationSource<MigrationPair>> from;
    std::shared_ptr<MigrationDestination<MigrationPair>> to;
    if (source.service) {
        from = std::make_shared<MigrationSourceTagServicePairs>(db, *source.service, content_type, left_filter,
                                                                right_filter, statuses);
    } else {
        from = std::make_shared<MigrationSourceTTPA>(source.archive_path, left_filter, right_filter);
    }
    if (destination.service) {
        to = std::make_shared<MigrationDestinationTagServicePairs>(db, publisher, *destination.service, action,
                                                                   content_type);
    } else {
        to = std::make_shared<MigrationDestinationTTPA>(destination.archive_path, content_type);
    }
    return {publisher, GetTitle(), from, to};
}

std::string GetMigrationStatusesText(const std::set<ContentStatus>& statuses) {
    if (statuses.contains(CONTENT_STATUS_DELETED)) return "deleted";
    return statuses.contains(CONTENT_STATUS_PENDING) ? "current and pending" : "current";
}

std::optional<HashType> CheckSourceArchive(const fs::path& path, ContentType content_type) {
    if (content_type == CONTENT_TYPE_MAPPINGS) {
        return ReadArchive<TarvelTagArchive>(path, "Could not load that file as a Tarvel Tag Archive!",
                                             [](auto& archive) { return archive.GetHashType(); });
    }
    const auto pair_type = ReadPairType(path);
    if (!pair_type) throw VetoException("This Tarvel Tag Pair Archive does not have a pair type set!");
    CheckPairType(pair_type, content_type);
    return std::nullopt;
}

std::optional<HashType> CheckDestinationArchive(const fs::path& path, ContentType content_type) {
    if (!HasContent(path)) return std::nullopt;
    if (content_type != CONTENT_TYPE_MAPPINGS) {
        CheckPairType(ReadPairType(path), content_type);
        return std::nullopt;
    }
    return ReadArchive<TarvelTagArchive>(path, "Could not load that path as an Archive!",
                                         [](auto& archive) -> std::optional<HashType> {
                                             try {
                                                 return archive.GetHashType();
                                             } catch (const TarvelException&) {
                                                 return std::nullopt;
                                             }
                                         });
}

}  // namespace tarvel::client
