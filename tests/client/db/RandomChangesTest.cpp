#include <csignal>
#include <fstream>
#include <random>
#include <ranges>
#include <sys/mount.h>
#include <thread>

#include <fmt/format.h>

#include "client/core/ClientConstants.h"
#include "client/db/common/Schema.h"
#include "client/media/db_actions/FileActions.h"
#include "client/media/db_actions/ImportedFile.h"
#include "client/media/db_actions/MaintenanceActions.h"
#include "client/media/db_actions/SearchActions.h"
#include "client/media/search/FileSearchContext.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/Globals.h"
#include "tests/support/Dice.h"
#include "tests/support/LostCommits.h"
#include "tests/support/ShownErrors.h"
#include "tests/support/client/ClientDatabase.h"

namespace tarvel::client {
namespace {

// Makes random changes, in jobs that succeed and in jobs that fail, and compares tables and searches with what a few
// plain sets say, and all copies and counts with a recount.
class RandomChanges : public ClientDatabase, public testing::WithParamInterface<unsigned> {
protected:
    using Mapping = std::pair<std::string, Hash>;
    struct TagService {
        ServiceType type = LOCAL_TAG;
        std::map<ContentStatus, std::set<Mapping>> mappings;
        std::map<std::string, std::string> siblings;
        std::set<std::pair<std::string, std::string>> parents;
    };
    struct File {
        bool my_files = false;
        bool trash = false;
        bool all_local_files = false;
        bool deleted = false;
        bool inbox = false;
    };
    struct Library {
        std::map<ServiceKey, TagService> tag_services;
        std::map<ServiceKey, std::set<Hash>> file_repositories;
        std::map<Hash, File> files;
    };

    int Random(int count) { return static_cast<int>(random_() % static_cast<unsigned>(count)); }
    template <class Map>
    typename Map::key_type Choose(const Map& map) {
        return std::next(map.begin(), Random(static_cast<int>(map.size())))->first;
    }
    std::string ChooseTag() {
        return (Random(2) ? "series:" : "") + std::string(1, static_cast<char>('a' + Random(6)));
    }
    Hashes ChooseHashes() {
        Hashes hashes;
        for (int i = 0; i <= Random(4); ++i) hashes.insert(MakeHash(Random(12)));
        return hashes;
    }

    // ---- one change, and the same to the plain sets

    ContentUpdate ChangeMapping(ContentUpdateAction action, TagService& service) {
        std::string tag = ChooseTag();
        Hashes hashes = ChooseHashes();
        std::set<Mapping>& current = service.mappings[CONTENT_STATUS_CURRENT];
        std::set<Mapping>& deleted = service.mappings[CONTENT_STATUS_DELETED];
        std::set<Mapping>& pending = service.mappings[CONTENT_STATUS_PENDING];
        std::set<Mapping>& petitioned = service.mappings[CONTENT_STATUS_PETITIONED];
        for (const Hash& hash : hashes) {
            Mapping mapping{tag, hash};
            switch (action) {
                case CONTENT_UPDATE_ADD:
                    deleted.erase(mapping);
                    pending.erase(mapping);
                    current.insert(mapping);
                    break;
                case CONTENT_UPDATE_DELETE:
                    current.erase(mapping);
                    petitioned.erase(mapping);
                    deleted.insert(mapping);
                    break;
                case CONTENT_UPDATE_PEND:
                    if (!current.contains(mapping)) pending.insert(mapping);
                    break;
                case CONTENT_UPDATE_RESCIND_PEND:
                    pending.erase(mapping);
                    break;
                case CONTENT_UPDATE_PETITION:
                    petitioned.insert(mapping);
                    break;
                case CONTENT_UPDATE_RESCIND_PETITION:
                    petitioned.erase(mapping);
                    break;
                default:
                    deleted.erase(mapping);
                    break;
            }
        }
        return {CONTENT_TYPE_MAPPINGS, action, MappingRow{tag, hashes}, "a reason"};
    }

    // The pairs of all services count.
    static void FillInParents(Library& library, TagService& service, const std::string& tag) {
        std::set<std::string> group{tag}, parents;
        for (int round = 0; round < 24; ++round) {
            for (const auto& [key, other] : library.tag_services) {
                for (const auto& [bad, good] : other.siblings) {
                    if (group.contains(bad) || group.contains(good)) group.insert({bad, good});
                }
                for (const auto& [child, parent] : other.parents) {
                    if (group.contains(child) || parents.contains(child)) parents.insert(parent);
                }
            }
        }
        for (const auto& [its_tag, hash] : std::set(service.mappings[CONTENT_STATUS_CURRENT])) {
            if (!group.contains(its_tag)) continue;
            for (const std::string& parent : parents) {
                if (!service.mappings[CONTENT_STATUS_CURRENT].emplace(parent, hash).second) continue;
                service.mappings[CONTENT_STATUS_DELETED].erase({parent, hash});
                service.mappings[CONTENT_STATUS_PENDING].erase({parent, hash});
            }
        }
    }

    ServiceKeysToContentUpdates ChangePair(Library& library) {
        ServiceKey service_key = Choose(library.tag_services);
        TagService& service = library.tag_services[service_key];
        const bool is_sibling = Random(2), add = Random(3) > 0;
        std::pair pair{ChooseTag(), ChooseTag()};
        if (is_sibling && add) {
            service.siblings[pair.first] = pair.second;
        } else if (add) {
            service.parents.insert(pair);
        } else if (is_sibling && !service.siblings.empty()) {
            pair = *service.siblings.begin();
            service.siblings.erase(pair.first);
        } else if (!is_sibling && !service.parents.empty()) {
            pair = *service.parents.begin();
            service.parents.erase(pair);
        }
        if (add && service.type == LOCAL_TAG) FillInParents(library, service, pair.first);
        return {{service_key,
                 {{is_sibling ? CONTENT_TYPE_TAG_SIBLINGS : CONTENT_TYPE_TAG_PARENTS,
                   add ? CONTENT_UPDATE_ADD : CONTENT_UPDATE_DELETE, TagPairRow{pair.first, pair.second}}}}};
    }

    std::pair<ServiceKey, ContentUpdate> ChangeFiles(Library& library) {
        static constexpr ContentUpdateAction actions[] = {CONTENT_UPDATE_DELETE, CONTENT_UPDATE_DELETE,
                                                          CONTENT_UPDATE_UNDELETE, CONTENT_UPDATE_ARCHIVE,
                                                          CONTENT_UPDATE_INBOX};
        static const ServiceKey services[] = {LOCAL_FILE_SERVICE_KEY, LOCAL_FILE_SERVICE_KEY, TRASH_SERVICE_KEY,
                                              COMBINED_LOCAL_FILE_SERVICE_KEY};
        ContentUpdateAction action = actions[Random(5)];
        ServiceKey service = action == CONTENT_UPDATE_DELETE ? services[Random(4)] : LOCAL_FILE_SERVICE_KEY;
        Hashes hashes = ChooseHashes();
        for (const Hash& hash : hashes) {
            File& file = library.files[hash];
            switch (action) {
                case CONTENT_UPDATE_ARCHIVE:
                    file.inbox = false;
                    break;
                case CONTENT_UPDATE_INBOX:
                    file.inbox = file.all_local_files;
                    break;
                case CONTENT_UPDATE_UNDELETE:
                    if (file.all_local_files) file.my_files = true;
                    if (file.all_local_files) file.trash = false;
                    break;
                default:
                    if (service == LOCAL_FILE_SERVICE_KEY) {
                        if (file.my_files) file.trash = true;
                        file.my_files = false;
                    } else if (service == COMBINED_LOCAL_FILE_SERVICE_KEY || file.trash) {
                        file = {.deleted = true};
                    }
            }
        }
        return {service, {CONTENT_TYPE_FILES, action, hashes, "a reason"}};
    }

    std::pair<ServiceKey, ContentUpdate> ChangeFileRepository(Library& library) {
        ServiceKey service = Choose(library.file_repositories);
        std::set<Hash>& files = library.file_repositories[service];
        Hash hash = MakeHash(Random(12));
        if (Random(3) > 0) {
            files.insert(hash);
            auto info = std::make_shared<FileInfoManager>(MakeFileInfo());
            return {service, {CONTENT_TYPE_FILES, CONTENT_UPDATE_ADD, FileRow{hash, info, 5, ""}}};
        }
        files.erase(hash);
        return {service, {CONTENT_TYPE_FILES, CONTENT_UPDATE_DELETE, Hashes{hash}}};
    }

    ServiceKeysToContentUpdates MakeChanges(Library& library) {
        static constexpr ContentUpdateAction in_order[] = {CONTENT_UPDATE_ADD,      CONTENT_UPDATE_DELETE,
                                                           CONTENT_UPDATE_PEND,     CONTENT_UPDATE_RESCIND_PEND,
                                                           CONTENT_UPDATE_PETITION, CONTENT_UPDATE_RESCIND_PETITION};
        if (Random(4) == 0) return ChangePair(library);
        ServiceKeysToContentUpdates updates;
        for (auto& [service_key, service] : library.tag_services) {
            if (Random(8) == 0) {
                updates[service_key].push_back(ChangeMapping(CONTENT_UPDATE_CLEAR_DELETE_RECORD, service));
                continue;
            }
            for (ContentUpdateAction action : in_order) {
                for (int i = Random(action == CONTENT_UPDATE_ADD ? 6 : 3); i > 0; --i) {
                    updates[service_key].push_back(ChangeMapping(action, service));
                }
            }
            // They are made in a fixed order, whatever their order in the list.
            std::ranges::shuffle(updates[service_key], random_);
        }
        // Services are taken in the order of their keys, so the sets must change in that order, too.
        auto [service, update] =
            !library.file_repositories.empty() && Random(4) == 0 ? ChangeFileRepository(library) : ChangeFiles(library);
        updates[service].push_back(update);
        return updates;
    }

    void Import(Library& library) {
        Hash hash = MakeHash(Random(12));
        File& file = library.files[hash];
        bool is_new = file.deleted || file.trash || !file.all_local_files;
        auto import = std::make_shared<ImportedFile>();
        import->hashes = {hash, Bytes("md5" + hash.str()), Bytes("sha1" + hash.str()), Bytes("sha512" + hash.str())};
        import->info = {.size = 100 + Random(100), .mime = Random(2) ? IMAGE_PNG : TEXT_HTML};
        import->archive = Random(2);
        import->perceptual_hashes = {Bytes("phash 0" + std::to_string(Random(9)))};
        EXPECT_EQ(is_new ? STATUS_SUCCESSFUL_AND_NEW : STATUS_SUCCESSFUL_BUT_REDUNDANT,
                  db_->WriteSynchronous(action::import_file, import).first);
        if (is_new) file = {.my_files = true, .all_local_files = true, .inbox = !import->archive};
    }

    void AddOrRemoveService(Library& library) {
        if (Random(2)) {
            ServiceType type = std::array{LOCAL_TAG, TAG_REPOSITORY, FILE_REPOSITORY}[static_cast<size_t>(Random(3))];
            ServiceKey service_key = AddService(type, "another");
            if (type == FILE_REPOSITORY) {
                library.file_repositories[service_key];
            } else {
                library.tag_services[service_key].type = type;
            }
            return;
        }
        auto services = db_->Read(action::services, {});
        if (services.size() <= 11) return;
        ServiceKey service_key = services.back()->GetServiceKey();
        services.pop_back();
        db_->WriteSynchronous(action::update_services, services);
        library.tag_services.erase(service_key);
        library.file_repositories.erase(service_key);
        has_removed_service_ = true;
    }

    // ---- comparing

    static void ExpectSameRows(TestDB& db, const std::string& what, const std::string& one, const std::string& other) {
        auto get_only_in = [&](const std::string& a, const std::string& b) {
            return *db.db_.QueryOne<int>("SELECT count(*) FROM (SELECT * FROM (" + a + ") EXCEPT SELECT * FROM (" + b +
                                         "));");
        };
        EXPECT_EQ(0, get_only_in(one, other)) << what << ": too much";
        EXPECT_EQ(0, get_only_in(other, one)) << what << ": too little";
    }

    static std::string Count(const std::string& current, const std::string& pending) {
        return "SELECT tag_id, sum(is_current), sum(NOT is_current) FROM (SELECT tag_id, 1 AS is_current FROM " +
               current + " UNION ALL SELECT tag_id, 0 FROM " + pending + ") GROUP BY tag_id";
    }

    void CheckCaches(TestDB& db) {
        std::string local_tags;
        for (ServiceId tags : db.services_.GetTagServiceIds()) {
            MappingsTableNames tables = GenerateMappingsTableNames(tags);
            std::string counts = GenerateCombinedFilesMappingsCacheTableName(tags);
            ExpectSameRows(db, counts, "SELECT * FROM " + counts, Count(tables.current, tables.pending));
            for (ServiceId files : db.services_.GetCachedFileServiceIds()) {
                SpecificMappingsCacheTableNames names = GenerateSpecificMappingsCacheTableNames(files, tags);
                std::string its_files = "SELECT hash_id FROM current_files WHERE service_id = " + std::to_string(files);
                ExpectSameRows(db, names.files, "SELECT * FROM " + names.files, its_files);
                for (const auto& [cache, table] : {std::pair(names.current, tables.current),
                                                   {names.deleted, tables.deleted},
                                                   {names.pending, tables.pending}}) {
                    ExpectSameRows(
                        db, cache, "SELECT hash_id, tag_id FROM " + cache,
                        fmt::format("SELECT hash_id, tag_id FROM {} WHERE hash_id IN ({})", table, its_files));
                }
                ExpectSameRows(db, names.ac, "SELECT * FROM " + names.ac, Count(names.current, names.pending));
                if (files == db.services_.GetServiceId(COMBINED_LOCAL_FILE_SERVICE_KEY)) {
                    local_tags += (local_tags.empty() ? "" : " UNION ") + ("SELECT tag_id FROM " + names.current);
                }
            }
        }
        local_tags =
            "SELECT tag_id, CASE namespace WHEN '' THEN subtag ELSE namespace || ':' || subtag END FROM tags "
            "CROSS JOIN namespaces USING (namespace_id) CROSS JOIN subtags USING (subtag_id) WHERE tag_id IN (" +
            local_tags + ")";
        std::string cached = "SELECT * FROM local_tags_cache";
        // The tags of a service that is gone may stay.
        if (has_removed_service_) cached += " WHERE tag_id IN (SELECT tag_id FROM (" + local_tags + "))";
        ExpectSameRows(db, "local_tags_cache", cached, local_tags);
        EXPECT_EQ(db.db_.QuerySet<HashId>("SELECT hash_id FROM file_inbox;"),
                  std::set<HashId>(db.inbox_.GetHashIds().begin(), db.inbox_.GetHashIds().end()));
    }

    // Those that are kept, with a count from nothing.
    static void CheckCounters(TestDB& db) {
        for (ServiceId service_id : db.services_.GetServiceIds({})) {
            std::map<ServiceInfo, int64_t> kept;
            std::vector<ServiceInfo> types;
            for (auto [type, number] : db.db_.QueryList<ServiceInfo, int64_t>(
                     "SELECT info_type, info FROM service_info WHERE service_id = ?;", service_id)) {
                kept[type] = number;
            }
            db.db_.Execute("DELETE FROM service_info WHERE service_id = ?;", service_id);
            bool has_tags = std::ranges::count(TAG_SERVICES, db.services_.GetServiceType(service_id)) > 0;
            types = has_tags ? std::vector{SERVICE_INFO_NUM_FILES,
                                           SERVICE_INFO_NUM_TAGS,
                                           SERVICE_INFO_NUM_MAPPINGS,
                                           SERVICE_INFO_NUM_DELETED_MAPPINGS,
                                           SERVICE_INFO_NUM_PENDING_MAPPINGS,
                                           SERVICE_INFO_NUM_PETITIONED_MAPPINGS}
                             : std::vector{SERVICE_INFO_NUM_FILES, SERVICE_INFO_NUM_INBOX, SERVICE_INFO_TOTAL_SIZE,
                                           SERVICE_INFO_NUM_VIEWABLE_FILES, SERVICE_INFO_NUM_DELETED_FILES};
            auto counted = db.counters_.Get(service_id, types);
            for (auto [type, number] : kept)
                EXPECT_EQ(counted[type], number) << "service " << service_id << ", " << type;
        }
    }

    void CheckTables(TestDB& db, const Library& library) {
        for (const auto& [service_key, service] : library.tag_services) {
            MappingsTableNames tables = GenerateMappingsTableNames(db.services_.GetServiceId(service_key));
            for (const auto& [status, expected] : service.mappings) {
                const std::string& table = status == CONTENT_STATUS_CURRENT   ? tables.current
                                           : status == CONTENT_STATUS_DELETED ? tables.deleted
                                           : status == CONTENT_STATUS_PENDING ? tables.pending
                                                                              : tables.petitioned;
                std::set<Mapping> found;
                for (auto [tag_id, hash_id] :
                     db.db_.QueryList<TagId, HashId>("SELECT tag_id, hash_id FROM " + table + ";")) {
                    found.emplace(db.definitions_.GetTag(tag_id).str(), db.definitions_.GetHash(hash_id));
                }
                EXPECT_EQ(expected, found) << table;
            }
        }
        auto get_hashes = [&](const std::string& table, const ServiceKey& service_key) {
            auto hashes = db.definitions_.GetHashes(db.db_.QueryList<HashId>(
                "SELECT hash_id FROM " + table + " WHERE service_id = ?;", db.services_.GetServiceId(service_key)));
            return std::set<Hash>(hashes.begin(), hashes.end());
        };
        auto expect = [&](const std::string& table, const ServiceKey& service_key, bool File::* flag) {
            std::set<Hash> expected;
            for (const auto& [hash, file] : library.files) {
                if (file.*flag) expected.insert(hash);
            }
            EXPECT_EQ(expected, get_hashes(table, service_key)) << table << " of " << service_key.str();
        };
        expect("current_files", LOCAL_FILE_SERVICE_KEY, &File::my_files);
        expect("current_files", TRASH_SERVICE_KEY, &File::trash);
        expect("current_files", COMBINED_LOCAL_FILE_SERVICE_KEY, &File::all_local_files);
        expect("deleted_files", COMBINED_LOCAL_FILE_SERVICE_KEY, &File::deleted);
        for (const auto& [service_key, hashes] : library.file_repositories) {
            EXPECT_EQ(hashes, get_hashes("current_files", service_key));
        }
        for (const auto& [hash, file] : library.files) {
            EXPECT_EQ(file.inbox, db.inbox_.Contains(db.definitions_.GetHashId(hash)));
        }
    }

    // The records that a page holds follow the published changes, and must equal those that the tables give.
    void CheckRecords(TestDB& db, const Library& library) {
        for (int i = 0; i < 12; ++i) {
            SCOPED_TRACE("record " + std::to_string(i));
            const HashId hash_id = db.definitions_.GetHashId(MakeHash(i));
            const MediaResultPtr held = db.media_results_.Get({hash_id}).at(0);
            db.media_results_.Forget(hash_id);
            const MediaResultPtr built = records_[i] = db.media_results_.Get({hash_id}).at(0);

            const auto a = held->GetLocationsManager(), b = built->GetLocationsManager();
            EXPECT_TRUE(std::ranges::equal(std::views::keys(a->current), std::views::keys(b->current)));
            if (b->IsLocal()) {
                EXPECT_EQ(a->inbox, b->inbox);
                EXPECT_TRUE(held->GetFileInfoManager() == built->GetFileInfoManager());
            }
            for (const auto& [service_key, service] : library.tag_services) {
                for (ContentStatus status : {CONTENT_STATUS_CURRENT, CONTENT_STATUS_PENDING, CONTENT_STATUS_DELETED}) {
                    EXPECT_EQ(held->GetTagsManager()->GetTags(status, service_key),
                              built->GetTagsManager()->GetTags(status, service_key))
                        << "status " << status;
                }
            }
        }
    }

    // For one tag, in every file service.
    void CheckSearches(Library& library) {
        const std::string tag = "series:" + std::string(1, static_cast<char>('a' + Random(6)));
        std::map<ServiceKey, std::set<Hash>> domains = library.file_repositories;
        for (int number = 0; number < 12; ++number) {
            const Hash hash = MakeHash(number);
            domains[COMBINED_FILE_SERVICE_KEY].insert(hash);
            for (const auto& [service_key, flag] : {std::pair(LOCAL_FILE_SERVICE_KEY, &File::my_files),
                                                    {TRASH_SERVICE_KEY, &File::trash},
                                                    {COMBINED_LOCAL_FILE_SERVICE_KEY, &File::all_local_files}}) {
                std::set<Hash>& files = domains[service_key];
                if (library.files[hash].*flag) files.insert(hash);
            }
        }
        const ServiceKey tags = Choose(library.tag_services);
        for (const auto& [files, hashes] : domains) {
            std::set<Hash> expected;
            std::pair<int64_t, int64_t> counts, offered;  // current and pending
            for (ContentStatus status : {CONTENT_STATUS_CURRENT, CONTENT_STATUS_PENDING}) {
                for (const Hash& hash : hashes) {
                    if (!library.tag_services[tags].mappings[status].contains({tag, hash})) continue;
                    expected.insert(hash);
                    ++(status == CONTENT_STATUS_CURRENT ? counts.first : counts.second);
                }
            }
            FileQuery query;
            query.context =
                std::make_shared<const FileSearchContext>(files, tags, Predicates{Predicate(PREDICATE_TYPE_TAG, tag)});
            std::set<Hash> found;
            for (const auto& [id, hash] :
                 db_->Read(action::hash_ids_to_hashes, db_->Read(action::file_query_ids, query))) {
                found.insert(hash);
            }
            EXPECT_EQ(expected, found) << tag << " in " << files.str();

            for (const Predicate& predicate : db_->Read(action::autocomplete_predicates, {tags, files, tag + "*"})) {
                if (predicate.GetValue<std::string>() != tag) continue;  // a sibling
                offered = {predicate.GetCurrentCount().minimum, predicate.GetPendingCount().minimum};
            }
            EXPECT_EQ(counts, offered) << tag << " in " << files.str();
        }
    }

    // ---- faults

    // One job that changes all four files: a new file with a tag and a note of its own, among random changes.
    void MakeStep(int step) {
        Library library;
        library.tag_services[DEFAULT_LOCAL_TAG_SERVICE_KEY];
        ServiceKeysToContentUpdates updates = MakeChanges(library);
        const Hash hash = MakeHash(1000 + step);
        updates[DEFAULT_LOCAL_TAG_SERVICE_KEY].emplace_back(CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_ADD,
                                                            MappingRow{"step:" + hash.str(), {hash}});
        Run([&](TestDB& db) {
            FileInfoManager info = MakeFileInfo();
            info.hash_id = db.definitions_.GetHashId(hash);
            db.files_.AddFilesInfo({info});
            db.files_.AddFiles(db.services_.GetServiceId(LOCAL_FILE_SERVICE_KEY), {{info.hash_id, 1}});
            db.content_updates_.Apply(std::make_shared<const ServiceKeysToContentUpdates>(updates));
            db.db_.Execute("INSERT INTO file_notes VALUES (?, ?);", info.hash_id, hash.str());
        });
    }

    // Each is there whole or not at all.
    int CheckAndCountSteps() {
        Run([&](TestDB& db) {
            CheckCaches(db);
            CheckCounters(db);
            ExpectSameRows(
                db, "steps", "SELECT hash_id, notes, notes FROM file_notes",
                "SELECT hash_id, CAST(hash AS TEXT), subtag FROM hashes JOIN current_mappings_5 USING "
                "(hash_id) JOIN tags USING (tag_id) JOIN subtags USING (subtag_id) WHERE length(subtag) > 1");
        });
        int steps = Ask<int>("SELECT count(*) FROM file_notes;");
        EXPECT_EQ(steps, Ask<int>("SELECT count(*) FROM subtags WHERE length(subtag) > 1;"));
        return steps;
    }

    std::mt19937 random_{test::GetRunSeed() * 100 + GetParam()};
    MediaResultPtr records_[12];
    bool has_removed_service_ = false;
};

TEST_P(RandomChanges, LeaveEverythingRight) {
    Library library;
    library.tag_services[DEFAULT_LOCAL_TAG_SERVICE_KEY];
    library.tag_services[AddService(TAG_REPOSITORY, "repository")].type = TAG_REPOSITORY;
    for (int step = 0; step < 100 && !HasFailure(); ++step) {
        SCOPED_TRACE("step " + std::to_string(step));
        if (int kind = Random(20); kind == 0) {
            AddOrRemoveService(library);
        } else if (kind == 1) {
            db_->WriteSynchronous(action::regenerate_ac_cache);
            has_removed_service_ = false;
        } else if (kind < 6) {
            Import(library);
        } else if (kind < 10) {
            Library forgotten = library;
            auto updates = std::make_shared<const ServiceKeysToContentUpdates>(MakeChanges(forgotten));
            EXPECT_THROW(Run([&](TestDB& db) {
                             db.content_updates_.Apply(updates);
                             throw DataMissing("something");
                         }),
                         DBException);
        } else {
            db_->WriteSynchronous(action::content_updates,
                                  std::make_shared<const ServiceKeysToContentUpdates>(MakeChanges(library)), true);
        }
        if (Random(4) == 0) {  // what was lost is done again
            test::LoseCommits(1 + Random(2));
            db_->CommitChanges();
            test::LoseCommits(0);
        }
        publisher_.Process();
        Run([&](TestDB& db) {
            CheckRecords(db, library);
            CheckTables(db, library);
            CheckCaches(db);
            CheckCounters(db);
        });
        CheckSearches(library);
    }

    // Lost copies are made again at the next start.
    Execute("DROP TABLE local_tags_cache;");
    Execute("DROP TABLE specific_ac_cache_1_5;");
    Open();
    has_removed_service_ = false;
    Run([&](TestDB& db) { CheckCaches(db); });
}

TEST_P(RandomChanges, SurviveAKillAtAnyMoment) {
    AddFiles(0, 12);
    int steps = CheckAndCountSteps();
    for (int round = 0; round < 10 && !HasFailure(); ++round) {
        const std::chrono::microseconds life(Random(30000));
        RunUntilKilled([&] {
            if (round % 2 == 1) {
                TG::no_wal = true;
                TG::db_synchronous_override = 1;  // below that, SQLite does not keep the files together
            }
            Open();
            std::thread([life] {
                std::this_thread::sleep_for(life);
                raise(SIGKILL);
            }).detach();
            for (;; ++steps) {
                MakeStep(steps);
                db_->CommitChanges();
                std::ofstream(folder_ / "committed", std::ios::app) << '.';
            }
        });
        test::ShownErrors shown;
        Open();
        EXPECT_EQ(std::vector<std::string>(), shown.Get());  // nothing to repair
        std::error_code none;
        auto committed = std::filesystem::file_size(folder_ / "committed", none);
        std::filesystem::remove(folder_ / "committed");
        const int before = std::exchange(steps, CheckAndCountSteps());
        EXPECT_GE(steps - before, none ? 0 : static_cast<int>(committed));
    }
}

TEST_P(RandomChanges, SurviveAFullDisk) {
    Close();
    const char* disk = folder_.path().c_str();
    if (mount("tmpfs", disk, "tmpfs", 0, "size=1g") != 0) GTEST_SKIP() << "may not mount a small disk";
    std::shared_ptr<void> unmount(nullptr, [&](void*) {
        Close();
        umount(disk);
    });
    test::ShownErrors shown;
    Open();
    AddFiles(0, 12);
    int steps = CheckAndCountSteps();
    for (int round = 0; round < 10 && !HasFailure(); ++round) {
        Open();
        auto space = std::filesystem::space(folder_.path());
        std::string size = "size=" + std::to_string(space.capacity - space.free + 4096u * unsigned(Random(150)));
        ASSERT_EQ(0, mount("tmpfs", disk, "tmpfs", MS_REMOUNT, size.c_str()));
        try {
            for (;; ++steps) MakeStep(steps);
        } catch (const DBException& e) {
            EXPECT_NE(std::string::npos, std::string(e.what()).find("disk")) << e.what();
        }
        ASSERT_EQ(0, mount("tmpfs", disk, "tmpfs", MS_REMOUNT, "size=1g"));
        EXPECT_EQ(steps, CheckAndCountSteps());  // all that was reported as done, and nothing else
    }
}

INSTANTIATE_TEST_SUITE_P(Seeds, RandomChanges, testing::Values(1, 2, 3));

}  // namespace
}  // namespace tarvel::client
