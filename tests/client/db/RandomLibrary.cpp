#include "tests/client/db/RandomLibrary.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <set>

#include <fmt/format.h>

#include "client/db/common/Schema.h"
#include "client/media/db_actions/FileActions.h"
#include "foundation/base/text/Regex.h"
#include "foundation/base/text/Tags.h"

namespace tarvel::client {

namespace {

constexpr int NUM_FILES = 150;
const std::vector<std::string> TAGS = {
    "blue",   "red",    "a_b",     "axb",       "50%", "::)",         "series:sky", "series:blue",   "series:a_b",
    "page:1", "page:2", "page:12", "chapter:2", "7",   "creator:red", "ser:blue",   "series:blu sea"};
// Siblings may lead to names that no file has.
const std::vector<std::string> NAMES = [] {
    std::vector<std::string> names = TAGS;
    names.insert(names.end(), {"azure", "colour:blue", "series:red"});
    return names;
}();
const std::vector<std::string> WILDCARDS = {"bl*",      "*e",     "a_*",     "*%",  "s*:b*",
                                            "series:*", "*:blue", "page:1*", "*x*", "BL*"};
using enum Comparison;
const std::vector<Comparison> OPERATORS = {LESS, MORE, EQUAL, ABOUT};

bool MatchesWildcard(std::string_view text, std::string_view wildcard) {
    if (wildcard.empty()) return text.empty();
    if (wildcard[0] == '*') {
        return MatchesWildcard(text, wildcard.substr(1)) ||
               (!text.empty() && MatchesWildcard(text.substr(1), wildcard));
    }
    return !text.empty() && text[0] == std::tolower(wildcard[0]) && MatchesWildcard(text.substr(1), wildcard.substr(1));
}

}  // namespace

// ---- making it

RandomLibrary::~RandomLibrary() {
    Close();
    schedulers_.Shutdown();
}

const std::vector<std::string>& RandomLibrary::GetNames() {
    return NAMES;
}

void RandomLibrary::Fill(unsigned seed) {
    random_.seed(seed);
    tag_repository_ = AddService(TAG_REPOSITORY, "shared tags");
    file_repository_ = AddService(FILE_REPOSITORY, "shared files");
    ipfs_ = AddService(IPFS, "ipfs");
    likes_ = AddService(LOCAL_RATING_LIKE, "likes");
    stars_ = AddService(LOCAL_RATING_NUMERICAL, "stars");
    Run([&](TestDB& db) {
        FillFiles(db);
        FillTags(db);
        FillSiblings(db);
        FillDuplicates(db);
    });
    services_->Refresh(*db_);
    siblings_->Refresh(*db_);
}

void RandomLibrary::FillFiles(TestDB& db) {
    auto maybe = [&](int64_t below) { return Chance(80) ? std::optional(Number(below)) : std::nullopt; };
    auto add = [&](const ServiceKey& service_key, HashId hash_id) {
        db.db_.Execute("INSERT INTO current_files VALUES (?, ?, ?);", db.services_.GetServiceId(service_key), hash_id,
                       GetNow() - Number(100) * 86400 - 43200);  // no age changes sides while a test runs
    };
    for (int number = 1; number <= NUM_FILES; ++number) {
        HashId hash_id = db.definitions_.GetHashId(MakeHash(number));
        hash_ids_.push_back(hash_id);
        if (Chance(95)) {
            db.db_.Execute("INSERT INTO files_info VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?);", hash_id, Number(3000),
                           Pick(std::vector{IMAGE_PNG, IMAGE_JPEG, VIDEO_WEBM}), maybe(5), maybe(5), maybe(3), maybe(9),
                           Chance(50), maybe(3));
        }
        if (Chance(70)) {
            add(COMBINED_LOCAL_FILE_SERVICE_KEY, hash_id);
            bool update = Chance(5), trash = Chance(15);
            add(update ? LOCAL_UPDATE_SERVICE_KEY : trash ? TRASH_SERVICE_KEY : LOCAL_FILE_SERVICE_KEY, hash_id);
            if (Chance(40)) db.db_.Execute("INSERT INTO file_inbox VALUES (?);", hash_id);
        }
        for (const ServiceKey& service_key : {file_repository_, ipfs_}) {
            if (Chance(30)) {
                add(service_key, hash_id);
            } else if (Chance(20)) {
                db.db_.Execute("INSERT INTO file_transfers VALUES (?, ?);", db.services_.GetServiceId(service_key),
                               hash_id);
            }
        }
        if (Chance(40)) {
            db.db_.Execute("INSERT INTO local_ratings VALUES (?, ?, ?);", db.services_.GetServiceId(likes_), hash_id,
                           double(Number(2)));
        }
        if (Chance(40)) {
            db.db_.Execute("INSERT INTO local_ratings VALUES (?, ?, ?);", db.services_.GetServiceId(stars_), hash_id,
                           double(Number(6)) / 5);
        }
        if (Chance(30)) {
            db.db_.Execute("INSERT INTO file_viewing_stats VALUES (?, ?, ?, ?, ?);", hash_id, 1 + Number(4), Number(20),
                           1 + Number(4), 1 + Number(20));
        }
        for (int i = 0; i < 2; ++i) {
            if (Chance(60)) continue;
            std::string url =
                Pick(std::vector{"https://a.example/post/", "https://b.example/"}) + std::to_string(number);
            db.db_.Execute("INSERT OR IGNORE INTO url_map VALUES (?, ?);", hash_id, db.definitions_.GetURLId(url));
        }
    }
}

void RandomLibrary::FillTags(TestDB& db) {
    std::vector<TagId> tag_ids;
    for (const std::string& tag : TAGS) tag_ids.push_back(db.definitions_.GetTagId(tag));
    for (ServiceId service_id : db.services_.GetTagServiceIds()) {
        MappingsTableNames names = GenerateMappingsTableNames(service_id);
        for (HashId hash_id : hash_ids_) {
            if (Chance(20)) continue;
            for (TagId tag_id : tag_ids) {
                if (!Chance(15)) continue;
                const std::string& table = Chance(70) ? names.current : Chance(50) ? names.pending : names.deleted;
                db.db_.Execute("INSERT INTO " + table + " VALUES (?, ?);", tag_id, hash_id);
            }
        }
        auto count = [&](const std::string& table, const std::string& current, const std::string& pending) {
            db.db_.Execute(
                fmt::format("INSERT INTO {} SELECT tag_id, sum(current), sum(1 - current) FROM (SELECT "
                            "tag_id, 1 AS current FROM {} UNION ALL SELECT tag_id, 0 FROM {}) GROUP BY "
                            "tag_id;",
                            table, current, pending));
        };
        count(GenerateCombinedFilesMappingsCacheTableName(service_id), names.current, names.pending);
        for (ServiceId files : db.services_.GetCachedFileServiceIds()) {
            auto specific = GenerateSpecificMappingsCacheTableNames(files, service_id);
            db.db_.Execute("INSERT INTO " + specific.files + " SELECT hash_id FROM current_files WHERE service_id = ?;",
                           files);
            for (const auto& [copy, from] :
                 {std::pair(specific.current, names.current), std::pair(specific.deleted, names.deleted),
                  std::pair(specific.pending, names.pending)}) {
                db.db_.Execute(
                    fmt::format("INSERT INTO {} (hash_id, tag_id) SELECT hash_id, tag_id FROM {} WHERE "
                                "hash_id IN (SELECT hash_id FROM {});",
                                copy, from, specific.files));
            }
            count(specific.ac, specific.current, specific.pending);
        }
    }
}

// Some contradict each other, within a service or between them.
void RandomLibrary::FillSiblings(TestDB& db) {
    for (const ServiceKey& service_key : {DEFAULT_LOCAL_TAG_SERVICE_KEY, tag_repository_}) {
        std::map<std::string, std::string> pairs;
        for (int64_t i = 2 + Number(6); i > 0; --i) pairs.emplace(Pick(TAGS), Pick(NAMES));
        for (const auto& [bad, good] : pairs) {
            db.db_.Execute("INSERT INTO tag_siblings VALUES (?, ?, ?, ?);", db.services_.GetServiceId(service_key),
                           db.definitions_.GetTagId(bad), db.definitions_.GetTagId(good), CONTENT_STATUS_CURRENT);
        }
        chains_[service_key].Add(pairs);
        chains_[COMBINED_TAG_SERVICE_KEY].Add(pairs);  // the local ones come first
    }
}

void RandomLibrary::Chains::Add(const std::map<std::string, std::string>& pairs) {
    for (const auto& [bad, good] : pairs) {
        if (GetIdeal(good) != bad) next.emplace(bad, good);
    }
}

std::string RandomLibrary::Chains::GetIdeal(std::string tag) const {
    for (auto found = next.find(tag); found != next.end(); found = next.find(tag)) tag = found->second;
    return tag;
}

void RandomLibrary::FillDuplicates(TestDB& db) {
    constexpr int64_t num_groups = 20;
    for (HashId hash_id : hash_ids_) {
        if (Chance(30)) {
            int64_t group = 1 + Number(num_groups);
            groups_[hash_id] = group;
            kings_.emplace(group, hash_id);
            db.db_.Execute("INSERT INTO duplicate_file_members VALUES (?, ?);", group, hash_id);
        }
        if (Chance(50)) {
            uint64_t phash = Number(256);
            phashes_[hash_id] = phash;
            db.perceptual_hashes_.AssociateFile(hash_id, {Bytes(&phash, sizeof(phash))});
        }
    }
    for (auto [group, king] : kings_) {
        db.db_.Execute("INSERT INTO duplicate_files VALUES (?, ?);", group, king);
        if (Chance(60)) {
            alternates_[group] = 1 + Number(6);
            db.db_.Execute("INSERT INTO alternate_file_group_members VALUES (?, ?);", alternates_[group], group);
        }
        for (auto [other, other_king] : kings_) {
            if (other <= group || !Chance(15)) continue;
            potential_pairs_.emplace_back(group, other);
            db.db_.Execute("INSERT INTO potential_duplicate_pairs VALUES (?, ?, 0);", group, other);
        }
    }
    for (int64_t a = 1; a <= 6; ++a) {
        for (int64_t b = a + 1; b <= 6; ++b) {
            if (!Chance(30)) continue;
            false_positives_.emplace_back(a, b);
            db.db_.Execute("INSERT INTO duplicate_false_positives VALUES (?, ?);", a, b);
        }
    }
}

// ---- searching it

Predicate RandomLibrary::MakePredicate(bool in_or) {
    Comparison op = Pick(OPERATORS);
    switch (Number(in_or ? 29 : 31)) {
        case 0:
        case 1:
        case 2:
        case 3:
            return Predicate(PREDICATE_TYPE_TAG, Chance(90) ? Pick(NAMES) : "nobody has this", Chance(75));
        case 4:
            return Predicate(PREDICATE_TYPE_NAMESPACE, Pick(std::vector<std::string>{"series", "page", "no"}),
                             Chance(70));
        case 5:
            return Predicate(PREDICATE_TYPE_WILDCARD, Pick(WILDCARDS), Chance(70));
        case 6:
            return SYSTEM_PREDICATE_INBOX;
        case 7:
            return SYSTEM_PREDICATE_ARCHIVE;
        case 8:
            return SYSTEM_PREDICATE_LOCAL;
        case 9:
            return SYSTEM_PREDICATE_NOT_LOCAL;
        case 10:
            return Predicate(PREDICATE_TYPE_SYSTEM_NUM_TAGS,
                             NumberTest{Pick(std::vector{LESS, MORE, EQUAL}), Number(5)});
        case 11:
            return Predicate(PREDICATE_TYPE_SYSTEM_SIZE, UnitTest{op, Number(3), 1000});
        case 12:
            return Predicate(PREDICATE_TYPE_SYSTEM_WIDTH, NumberTest{op, Number(5)});
        case 13:
            return Predicate(PREDICATE_TYPE_SYSTEM_DURATION, NumberTest{op, Number(3)});
        case 14:
            return Predicate(PREDICATE_TYPE_SYSTEM_NUM_WORDS, NumberTest{op, Number(3)});
        case 15:
            return Predicate(PREDICATE_TYPE_SYSTEM_RATIO,
                             RatioTest{Pick(std::vector{EQUAL, WIDER, TALLER, ABOUT}), 1 + Number(3), 1 + Number(3)});
        case 16:
            return Predicate(PREDICATE_TYPE_SYSTEM_MIME, Chance(50) ? Mimes{IMAGE_PNG} : Mimes{IMAGE_PNG, VIDEO_WEBM});
        case 17: {
            std::variant<std::string, double> value = double(Number(6)) / 5;
            if (Chance(20)) value = Pick(std::vector<std::string>{"rated", "not rated", "0.4"});
            return Predicate(PREDICATE_TYPE_SYSTEM_RATING, RatingTest{op, value, stars_});
        }
        case 18:
            return Predicate(PREDICATE_TYPE_SYSTEM_RATING, RatingTest{EQUAL, double(Number(2)), likes_});
        case 19: {
            HashTest test{{}, "sha256"};
            for (int i = 0; i < 60; ++i) test.hashes.push_back(MakeHash(1 + int(Number(2 * NUM_FILES))));
            return Predicate(PREDICATE_TYPE_SYSTEM_HASH, test);
        }
        case 20:
            return Predicate(PREDICATE_TYPE_SYSTEM_FILE_SERVICE,
                             FileServiceTest{Chance(50), Chance(50) ? CONTENT_STATUS_CURRENT : CONTENT_STATUS_PENDING,
                                             Pick(std::vector{file_repository_, ipfs_, TRASH_SERVICE_KEY})});
        case 21:
            return Predicate(PREDICATE_TYPE_SYSTEM_FILE_RELATIONSHIPS_COUNT,
                             RelationshipCountTest{op, Number(4),
                                                   Pick(std::vector{DUPLICATE_MEMBER, DUPLICATE_POTENTIAL,
                                                                    DUPLICATE_ALTERNATE, DUPLICATE_FALSE_POSITIVE})});
        case 22:
            return Predicate(PREDICATE_TYPE_SYSTEM_FILE_RELATIONSHIPS_KING, Chance(50));
        case 23:
            return Predicate(PREDICATE_TYPE_SYSTEM_TAG_AS_NUMBER,
                             TagAsNumberTest{Pick(std::vector<std::string>{"", "page"}),
                                             Pick(std::vector{LESS, MORE, ABOUT}), Number(13)});
        case 24:
            return Predicate(
                PREDICATE_TYPE_SYSTEM_KNOWN_URLS,
                KnownURLsTest{Chance(60), "regex", Pick(std::vector{"post/\\d*[02468]$", "^https://b"}), ""});
        case 25:
            return Predicate(PREDICATE_TYPE_SYSTEM_FILE_VIEWING_STATS,
                             ViewingStatsTest{Pick(std::vector{"views", "viewtime"}),
                                              Chance(50) ? std::vector<std::string>{"media"}
                                                         : std::vector<std::string>{"preview", "media"},
                                              op, double(Number(2) * 4)});
        case 26:
            return Predicate(PREDICATE_TYPE_SYSTEM_HEIGHT, NumberTest{op, Number(5)});
        case 27:
            return Predicate(PREDICATE_TYPE_SYSTEM_NUM_PIXELS, UnitTest{op, Number(10), 1});
        case 28:
            return Predicate(PREDICATE_TYPE_SYSTEM_HAS_AUDIO, Chance(50));
        case 29:
            return Predicate(PREDICATE_TYPE_SYSTEM_AGE, AgeTest{Pick(std::vector{LESS, MORE, ABOUT}), 0, 0, 50, 0});
        default:
            return Predicate(PREDICATE_TYPE_SYSTEM_SIMILAR_TO,
                             SimilarToTest{{MakeHash(1 + int(Number(NUM_FILES)))}, int(Number(4))});
    }
}

FileSearchContext RandomLibrary::MakeSearch() {
    ServiceKey files = Pick(std::vector{LOCAL_FILE_SERVICE_KEY, COMBINED_LOCAL_FILE_SERVICE_KEY, TRASH_SERVICE_KEY,
                                        file_repository_, ipfs_, COMBINED_FILE_SERVICE_KEY});
    ServiceKey tags = Pick(std::vector{COMBINED_TAG_SERVICE_KEY, DEFAULT_LOCAL_TAG_SERVICE_KEY, tag_repository_});
    Predicates predicates;
    for (int64_t i = Number(4); i > 0; --i) predicates.push_back(MakePredicate());
    if (Chance(30)) {
        Predicates members;
        for (int64_t i = 0; i < 2 + Number(2); ++i) members.push_back(MakePredicate(true));
        predicates.push_back(Predicate::Or(members));
    }
    FileSearchContext context(files, tags, predicates);
    context.SetIncludeCurrentTags(Chance(85));
    context.SetIncludePendingTags(Chance(70));
    return context;
}

// The record of one file, asked term by term.
struct RandomLibrary::Plain {
    RandomLibrary& library;
    const FileSearchContext& context;
    const MediaResult& file;
    const std::vector<MediaResultPtr>& all;

    bool IsIn(const MediaResult& other, const ServiceKey& service_key) const {
        return service_key == COMBINED_FILE_SERVICE_KEY || other.GetLocationsManager()->current.contains(service_key);
    }

    std::set<std::string> GetTags() const {
        std::set<std::string> tags;
        auto tags_manager = file.GetTagsManager();
        for (const auto& [service_key, statuses] : tags_manager->GetServiceKeysToStatusesToTags()) {
            if (context.GetTagServiceKey() != COMBINED_TAG_SERVICE_KEY && context.GetTagServiceKey() != service_key) {
                continue;
            }
            if (context.IncludeCurrentTags()) {
                for (const TagText& tag : statuses[CONTENT_STATUS_CURRENT]) tags.insert(tag.str());
            }
            if (context.IncludePendingTags()) {
                for (const TagText& tag : statuses[CONTENT_STATUS_PENDING]) tags.insert(tag.str());
            }
        }
        return tags;
    }
    template <class Test>
    bool HasTag(const Test& test) const {
        for (const std::string& tag : GetTags()) {
            auto [tag_namespace, subtag] = SplitTag(tag);
            if (test(tag_namespace, subtag)) return true;
        }
        return false;
    }
    // Each tag has the names of its siblings, too: under "all known tags", of those on any service.
    template <class Test>
    bool HasName(const Test& test) const {
        const std::set<std::string> tags = GetTags();
        return std::ranges::any_of(library.chains_, [&](const auto& of_service) {
            const auto& [service_key, chains] = of_service;
            return (context.GetTagServiceKey() == COMBINED_TAG_SERVICE_KEY ||
                    context.GetTagServiceKey() == service_key) &&
                   std::ranges::any_of(NAMES, [&](const std::string& name) {
                       const auto [tag_namespace, subtag] = SplitTag(name);
                       return test(tag_namespace, subtag) && std::ranges::any_of(tags, [&](const std::string& tag) {
                                  return chains.GetIdeal(tag) == chains.GetIdeal(name);
                              });
                   });
        });
    }
    bool Matches(const Predicate& predicate) const {
        const auto& text = predicate.GetValue<std::string>();
        auto [wanted_namespace, wanted_subtag] = SplitTag(text);
        return HasName([&](const std::string& tag_namespace, const std::string& subtag) {
                   switch (predicate.GetType()) {
                       case PREDICATE_TYPE_NAMESPACE:
                           return tag_namespace == text;
                       case PREDICATE_TYPE_WILDCARD:
                           return MatchesWildcard(subtag, wanted_subtag) &&
                                  (wanted_namespace.empty() || MatchesWildcard(tag_namespace, wanted_namespace));
                       default:
                           return subtag == wanted_subtag &&
                                  (wanted_namespace.empty() || tag_namespace == wanted_namespace);
                   }
               }) == predicate.IsInclusive();
    }

    // Nothing for an absent value.
    template <class Number>
    static bool IsInside(std::optional<Number> value, const RangeTest<int64_t>& range) {
        return range.IsEmpty() ||
               (value && !(range.minimum && *value <= *range.minimum) && !(range.exact && *value != *range.exact) &&
                !(range.maximum && *value >= *range.maximum));
    }
    static bool IsInsideWithZero(std::optional<int64_t> value, const RangeTest<int64_t>& range) {
        return IsInside(std::optional(value.value_or(0)), range);
    }

    static bool Compare(double number, Comparison op, double value) {
        return op == LESS ? number < value : op == MORE ? number > value : number == value;
    }

    int64_t CountRelations(DuplicateType type) const {
        auto group = library.groups_.find(file.GetHashId());
        if (group == library.groups_.end()) return 0;
        std::map<int64_t, int64_t> sizes;  // within the domain
        for (const auto& other : all) {
            auto found = library.groups_.find(other->GetHashId());
            if (found != library.groups_.end() && IsIn(*other, context.GetFileServiceKey())) ++sizes[found->second];
        }
        auto get_alternates = [&](int64_t id) {
            auto found = library.alternates_.find(id);
            return found == library.alternates_.end() ? 0 : found->second;
        };
        if (type == DUPLICATE_MEMBER) return sizes[group->second] - 1;
        int64_t count = 0;
        if (type == DUPLICATE_POTENTIAL) {
            for (auto [a, b] : library.potential_pairs_) {
                if ((a == group->second || b == group->second) && sizes[a] > 0 && sizes[b] > 0) ++count;
            }
            return count;
        }
        int64_t own = get_alternates(group->second);
        if (own == 0) return 0;
        std::set<int64_t> present;
        for (auto [id, size] : sizes) {
            if (size == 0 || get_alternates(id) == 0) continue;
            present.insert(get_alternates(id));
            if (type == DUPLICATE_ALTERNATE && id != group->second && get_alternates(id) == own) ++count;
        }
        if (type == DUPLICATE_ALTERNATE) return count;
        for (auto [a, b] : library.false_positives_)
            count += (a == own && present.contains(b)) || (b == own && present.contains(a));
        return count;
    }

    bool Matches(const RelationshipCountTest& test) const {
        int64_t count = CountRelations(test.duplicate_type);
        if (test.op != ABOUT || test.count == 0) return Compare(double(count), test.op, double(test.count));
        return double(count) > double(test.count) * 0.8 && double(count) < double(test.count) * 1.2;
    }

    bool Matches(const ViewingStatsTest& test) const {
        auto stats = file.GetFileViewingStats();
        bool views = test.view_type == "views", preview = test.locations.size() == 2;
        double number = views ? double(stats->media_views + (preview ? stats->preview_views : 0))
                              : stats->media_viewtime + (preview ? stats->preview_viewtime : 0);
        if (test.op != ABOUT) return Compare(number, test.op, test.value);
        return number >= std::trunc(test.value * 0.8) && number <= std::trunc(test.value * 1.2);
    }

    bool Matches(const RatingTest& test) const {
        auto rating = file.GetRatingsManager()->GetRating(test.service_key);
        double value = 0;
        if (const auto* text = std::get_if<std::string>(&test.value)) {
            if (*text == "rated") return rating.has_value();
            if (*text == "not rated") return !rating;
            value = std::stod(*text);
        } else {
            value = std::get<double>(test.value);
        }
        if (!rating) return false;
        double half = test.service_key == library.likes_ ? 0.5 : 0.1;  // 5 stars, and none
        if (test.op == LESS) return *rating <= value - half;
        if (test.op == MORE) return *rating > value + half;
        if (test.op == EQUAL) return *rating > value - half && *rating <= value + half;
        return *rating > (value - half) * 0.8 && *rating < (value + half) * 1.2;
    }

    bool MatchesInfo(const FileSystemPredicates& terms) const {
        auto [width, height] = file.GetResolution();
        auto ratio = width && height && *height != 0 ? std::optional(*width * 1.0 / *height) : std::nullopt;
        auto is_ratio = [&](const auto& limit, auto compare) {
            return !limit || (ratio && compare(*ratio, limit->first / limit->second));
        };
        return IsInside(file.GetSize(), terms.size) && IsInside(width, terms.width) && IsInside(height, terms.height) &&
               IsInside(width && height ? std::optional(*width * *height) : std::nullopt, terms.num_pixels) &&
               (!terms.has_audio || file.HasAudio() == *terms.has_audio) &&
               IsInsideWithZero(file.GetDuration(), terms.duration) &&
               IsInsideWithZero(file.GetNumWords(), terms.num_words) && is_ratio(terms.ratio.minimum, std::greater()) &&
               is_ratio(terms.ratio.exact, std::equal_to()) && is_ratio(terms.ratio.maximum, std::less()) &&
               (!terms.mimes || std::ranges::count(*terms.mimes, file.GetMime()) > 0);
    }
    static bool HasInfoTerms(const FileSystemPredicates& terms) {
        return !terms.size.IsEmpty() || !terms.width.IsEmpty() || !terms.duration.IsEmpty() ||
               !terms.num_words.IsEmpty() || !terms.ratio.IsEmpty() || terms.mimes || !terms.height.IsEmpty() ||
               !terms.num_pixels.IsEmpty() || terms.has_audio;
    }

    bool MatchesSystem(const FileSystemPredicates& terms) const {
        for (const Predicate& predicate : terms.further) {
            if (!MatchesSystem(FileSystemPredicates({predicate}))) return false;
        }
        auto locations = file.GetLocationsManager();
        bool local = locations->IsLocal();
        if (terms.inbox && !locations->inbox) return false;
        if (terms.archive && (locations->inbox || !local)) return false;
        if ((terms.local && !local) || (terms.not_local && local)) return false;
        // Files that are nowhere have no information.
        if (HasInfoTerms(terms) && (!file.GetSize() || !MatchesInfo(terms))) return false;
        if (context.GetFileServiceKey() != COMBINED_FILE_SERVICE_KEY) {
            auto arrival = locations->GetTimestamp(context.GetFileServiceKey());
            if ((terms.timestamp.minimum && arrival < terms.timestamp.minimum) ||
                (terms.timestamp.maximum && arrival > terms.timestamp.maximum)) {
                return false;
            }
        }
        if (terms.hash && std::ranges::count(terms.hash->hashes, file.GetHash()) == 0) return false;
        for (const auto& test : terms.ratings) {
            if (!Matches(test)) return false;
        }
        for (const auto& test : terms.relationship_counts) {
            if (!Matches(test)) return false;
        }
        for (const auto& test : terms.viewing_stats) {
            if (!Matches(test)) return false;
        }
        for (const auto& test : terms.file_services) {
            bool is = test.status == CONTENT_STATUS_CURRENT ? locations->current.contains(test.service_key)
                                                            : locations->pending.contains(test.service_key);
            if (is != test.is) return false;
        }
        for (const auto& test : terms.known_url_rules) {
            Regex regex(test.rule);
            if (std::ranges::any_of(locations->urls, [&](const auto& url) { return regex.IsIn(url); }) != test.has) {
                return false;
            }
        }
        if (terms.king_filter) {
            auto group = library.groups_.find(file.GetHashId());
            bool best = group == library.groups_.end() || library.kings_[group->second] == file.GetHashId();
            if (best != *terms.king_filter) return false;
        }
        if (terms.similar_to) {
            bool similar = false;
            for (const auto& other : all) {
                if (other->GetHash() != terms.similar_to->hashes[0] || !library.phashes_.contains(other->GetHashId()) ||
                    !library.phashes_.contains(file.GetHashId())) {
                    continue;
                }
                similar = std::popcount(library.phashes_[other->GetHashId()] ^ library.phashes_[file.GetHashId()]) <=
                          terms.similar_to->max_hamming;
            }
            if (!similar) return false;
        }
        for (const auto& test : terms.tag_numbers) {
            if (!HasTag([&](const std::string& tag_namespace, const std::string& subtag) {
                    return (test.tag_namespace.empty() || tag_namespace == test.tag_namespace) &&
                           IsInside(GetIntegerSubtag(subtag), test.range);
                })) {
                return false;
            }
        }
        return IsInside(std::optional(int64_t(GetTags().size())), terms.num_tags);
    }

    // A search of all known files that has nothing to begin with begins with those that have a tag.
    bool BeginsWithTagged(bool has_files_left) const {
        const auto& terms = context.GetSystemPredicates();
        auto finds_files = [](const Predicate& predicate) {
            PredicateType type = predicate.GetType();
            auto can_be_zero = [](Comparison op, double value) {
                return op == LESS || (value == 0 && (op == EQUAL || op == ABOUT));
            };
            if (type == PREDICATE_TYPE_SYSTEM_RATING) {
                const auto* text = std::get_if<std::string>(&predicate.GetValue<RatingTest>().value);
                return !text || *text != "not rated";
            }
            if (type == PREDICATE_TYPE_SYSTEM_FILE_RELATIONSHIPS_COUNT) {
                const auto& test = predicate.GetValue<RelationshipCountTest>();
                return !can_be_zero(test.op, double(test.count));
            }
            if (type == PREDICATE_TYPE_SYSTEM_FILE_VIEWING_STATS) {
                const auto& test = predicate.GetValue<ViewingStatsTest>();
                return !can_be_zero(test.op, test.value);
            }
            if (type == PREDICATE_TYPE_TAG || type == PREDICATE_TYPE_NAMESPACE || type == PREDICATE_TYPE_WILDCARD) {
                return predicate.IsInclusive();
            }
            return type == PREDICATE_TYPE_SYSTEM_HASH || type == PREDICATE_TYPE_SYSTEM_SIMILAR_TO ||
                   type == PREDICATE_TYPE_SYSTEM_INBOX;
        };
        return context.GetFileServiceKey() == COMBINED_FILE_SERVICE_KEY && !has_files_left &&
               std::ranges::none_of(context.GetPredicates(), finds_files) &&
               (context.GetORPredicates().empty() || HasInfoTerms(terms));
    }

    bool Matches(bool has_files_left = false) const {
        if (!IsIn(file, context.GetFileServiceKey())) return false;
        if (context.GetFileServiceKey() == COMBINED_LOCAL_FILE_SERVICE_KEY && IsIn(file, LOCAL_UPDATE_SERVICE_KEY)) {
            return false;
        }
        if (BeginsWithTagged(has_files_left) && GetTags().empty()) return false;
        if (!MatchesSystem(context.GetSystemPredicates())) return false;
        for (const Predicate& predicate : context.GetPredicates()) {
            PredicateType type = predicate.GetType();
            if ((type == PREDICATE_TYPE_TAG || type == PREDICATE_TYPE_NAMESPACE || type == PREDICATE_TYPE_WILDCARD) &&
                !Matches(predicate)) {
                return false;
            }
            if (type != PREDICATE_TYPE_OR_CONTAINER) continue;
            FileSearchContext without_ors = context;
            Predicates others = context.GetPredicates();
            std::erase(others, predicate);
            without_ors.SetPredicates(others);
            bool any = false;
            for (const Predicate& member : predicate.GetORMembers()) {
                FileSearchContext alone = context;
                alone.SetPredicates({member});
                // Something else came first.
                bool files_left = !Plain{library, without_ors, file, all}.BeginsWithTagged(false) ||
                                  HasInfoTerms(context.GetSystemPredicates());
                any |= Plain{library, alone, file, all}.Matches(files_left);
            }
            if (!any) return false;
        }
        return true;
    }
};

std::vector<HashId> RandomLibrary::FindPlainly(const FileSearchContext& context) {
    auto all = db_->Read(action::media_results_from_ids, hash_ids_);
    std::vector<HashId> found;
    for (const auto& file : all) {
        if (Plain{*this, context, *file, all}.Matches()) found.push_back(file->GetHashId());
    }
    std::ranges::sort(found);
    return found;
}

}  // namespace tarvel::client
