#include "client/db/search/FileSearch.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <functional>
#include <optional>
#include <random>
#include <utility>

#include <fmt/format.h>

#include "client/core/jobs/JobKey.h"
#include "client/core/options/MediaSort.h"
#include "client/core/services/ServiceLocalRating.h"
#include "client/db/search/FileConditions.h"
#include "client/media/search/FileSearchContext.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/text/Regex.h"
#include "foundation/runtime/database/DatabaseTables.h"

namespace tarvel::client {

namespace {

using enum Comparison;

// Fewer files than this are looked up one by one; for more the whole table is read.
constexpr size_t MAX_FILES_TO_LOOK_UP = 50000;

using Counts = std::vector<std::pair<HashId, int64_t>>;

// Whether a count passes a test with an operator. "About" is worked out by the caller.
template <class Number>
bool Passes(Number count, Comparison op, double value) {
    auto number = static_cast<double>(count);
    if (op == LESS) return number < value;
    if (op == MORE) return number > value;
    return op == EQUAL && number == value;
}

// So many of them, in random order; all, as they are, when there are fewer.
void KeepRandom(std::vector<HashId>& hash_ids, int64_t limit) {
    auto size = static_cast<size_t>(std::max<int64_t>(limit, 0));
    if (size > hash_ids.size()) return;
    static std::mt19937_64 random{std::random_device()()};
    for (size_t i = 0; i < size; ++i) std::swap(hash_ids[i], hash_ids[i + random() % (hash_ids.size() - i)]);
    hash_ids.resize(size);
}

}  // namespace

// One search. A member of an "or" is a search of its own, which begins with the files that are left.
class FileSearch::Run {
public:
    Run(FileSearch& search, const FileSearchContext& context, std::function<bool()> cancelled)
        : search_(search),
          db_(search.db_),
          services_(search.services_),
          context_(context),
          terms_(context.GetSystemPredicates()),
          cancelled_(std::move(cancelled)),
          in_all_known_files_(context.GetFileServiceKey() == COMBINED_FILE_SERVICE_KEY),
          file_service_id_(search.services_.FindServiceId(context.GetFileServiceKey())),
          tag_domain_(search.tags_.GetDomain(context.GetFileServiceKey(), context.GetTagServiceKey(),
                                             context.IncludeCurrentTags(), context.IncludePendingTags())),
          info_conditions_(GetFileInfoConditions(terms_)) {
        if (!in_all_known_files_) timestamp_conditions_ = GetTimestampConditions(terms_);
    }

    HashIds Find(std::optional<HashIds> among, bool among_is_in_domain) {
        if (!file_service_id_) return {};
        candidates_ = std::move(among);
        in_domain_ = among_is_in_domain;
        Include();
        Exclude();
        return std::move(*candidates_);
    }

private:
    // ---- the files that are left; at first there is no set, which means all

    const HashIds* Candidates() const { return candidates_ ? &*candidates_ : nullptr; }
    void Narrow(HashIds hash_ids) {
        candidates_ = candidates_ ? Intersect(*candidates_, hash_ids) : std::move(hash_ids);
    }
    void Remove(const HashIds& hash_ids) { candidates_ = Subtract(*candidates_, hash_ids); }
    void NarrowOrRemove(bool narrow, const HashIds& hash_ids) { narrow ? Narrow(hash_ids) : Remove(hash_ids); }
    bool IsNothingLeft() const { return candidates_ && candidates_->empty(); }

    void CheckCancelled() const {
        if (cancelled_()) throw CancelledException("The search was cancelled.");
    }

    // The ids of a table that pass the condition, among those that are left.
    HashIds Select(const std::string& table, const std::string& condition, const std::vector<double>& values = {}) {
        std::string where = fmt::format(" WHERE {};", condition);
        if (candidates_ && candidates_->size() <= MAX_FILES_TO_LOOK_UP) {
            TemporaryIntegerTable files(db_, *candidates_, "hash_id");
            return MakeHashIds(db_.QueryListWithValues<HashId>(
                fmt::format("SELECT hash_id FROM {} CROSS JOIN {} USING (hash_id){}", files.name(), table, where),
                values));
        }
        return MakeHashIds(
            db_.QueryListWithValues<HashId>(fmt::format("SELECT hash_id FROM {}{}", table, where), values));
    }
    HashIds SelectCurrentFiles(ServiceId service_id, const SqlConditions& conditions = {}) {
        return Select(
            "current_files",
            fmt::format("service_id = {}{}", service_id, conditions.IsEmpty() ? "" : " AND " + conditions.text),
            conditions.values);
    }
    HashIds SelectCurrentFiles(const ServiceKey& service_key) {
        return SelectCurrentFiles(services_.GetServiceId(service_key));
    }

    // ---- the plan

    void Include() {
        bool has_conditions = !info_conditions_.IsEmpty() || !timestamp_conditions_.IsEmpty();
        if (terms_.hash) {
            Narrow(MakeHashIds(search_.definitions_.FindHashIdsByType(terms_.hash->hashes, terms_.hash->hash_type)));
        }
        if (terms_.similar_to) IncludeSimilarFiles(*terms_.similar_to);
        for (const RatingTest& test : terms_.ratings) {
            if (!IsNotRated(test)) Narrow(FindRated(test));
        }
        if (terms_.inbox) Narrow(Select("file_inbox", "1"));
        for (const auto& test : terms_.relationship_counts) {
            if (!CanBeZero(test.op, double(test.count))) Narrow(FindRelated(test, true));
        }
        for (const auto& test : terms_.viewing_stats) {
            if (!CanBeZero(test.op, test.value)) Narrow(FindViewed(test, true));
        }
        IncludeTags();
        if (!has_conditions) IncludeOrs();
        ApplyFileDomain();
        IncludeOrs();
    }

    void Exclude() {
        CheckCancelled();
        if (terms_.archive) Remove(Select("file_inbox", "1"));
        if (terms_.king_filter) NarrowOrRemove(!*terms_.king_filter, search_.relationships_.GetNotBest());
        if (context_.GetFileServiceKey() == COMBINED_LOCAL_FILE_SERVICE_KEY) {
            Remove(SelectCurrentFiles(LOCAL_UPDATE_SERVICE_KEY));
        }
        ExcludeTags();
        CheckCancelled();
        for (const FileServiceTest& test : terms_.file_services) ApplyFileService(test);
        for (const RatingTest& test : terms_.ratings) {
            if (IsNotRated(test)) Remove(FindRated(test));
        }
        for (const auto& test : terms_.relationship_counts) {
            if (CanBeZero(test.op, double(test.count))) Remove(FindRelated(test, false));
        }
        for (const auto& test : terms_.viewing_stats) {
            if (CanBeZero(test.op, test.value)) Remove(FindViewed(test, false));
        }
        CheckCancelled();
        ApplyLocal();
        for (const KnownURLsTest& test : terms_.known_url_rules) NarrowOrRemove(test.has, FindByURL(test));
        ApplyNumberOfTags();
        CheckCancelled();
        ApplyTagAsNumber();
        CheckCancelled();
    }

    // The files that the search began with may be in any domain.
    void ApplyFileDomain() {
        CheckCancelled();
        if (in_all_known_files_) {
            if (!candidates_) Narrow(search_.tags_.FindTagged(tag_domain_, nullptr));
        } else if (!in_domain_ || !timestamp_conditions_.IsEmpty()) {
            Narrow(SelectCurrentFiles(*file_service_id_, timestamp_conditions_));
        }
        if (!info_conditions_.IsEmpty()) Narrow(Select("files_info", info_conditions_.text, info_conditions_.values));
        in_domain_ = true;
    }

    // Those with few alternatives first.
    void IncludeOrs() {
        if (std::exchange(ors_are_done_, true)) return;
        std::vector<const Predicates*> ors;
        for (const Predicates& members : context_.GetORPredicates()) ors.push_back(&members);
        std::vector<Predicates> further;  // each is searched like a list of one alternative
        for (const Predicate& predicate : terms_.further) further.push_back({predicate});
        for (const Predicates& members : further) ors.push_back(&members);
        std::ranges::sort(ors, {}, [](const Predicates* members) { return members->size(); });
        for (const Predicates* members : ors) {
            HashIds found;
            for (const Predicate& member : *members) {
                CheckCancelled();
                FileSearchContext context = context_;
                context.SetPredicates({member});
                HashIds found_by_member = Run(search_, context, cancelled_).Find(candidates_, in_domain_);
                if (const auto& limit = context.GetSystemPredicates().limit) KeepRandom(found_by_member, *limit);
                found = Unite(found, MakeHashIds(std::move(found_by_member)));
            }
            Narrow(std::move(found));
            in_domain_ = true;
        }
    }

    // ---- tags

    void NarrowByTags(const std::vector<TagId>& tag_ids) {
        Narrow(search_.tags_.Find(tag_domain_, tag_ids, Candidates()));
        if (tag_domain_.is_within_files) in_domain_ = true;
    }

    void IncludeTags() {
        // The rarest first.
        std::vector<std::pair<int64_t, std::vector<TagId>>> tags;
        for (const std::string& tag : context_.GetTagsToInclude()) {
            std::vector<TagId> tag_ids = search_.tags_.GetTagIds(tag_domain_, tag);
            int64_t count =
                context_.GetTagsToInclude().size() == 1 ? 0 : search_.tags_.CountFiles(tag_domain_, tag_ids);
            tags.emplace_back(count, std::move(tag_ids));
        }
        std::ranges::sort(tags);
        for (const auto& [count, tag_ids] : tags) {
            if (!IsNothingLeft()) NarrowByTags(tag_ids);
        }
        for (const std::string& tag_namespace : context_.GetNamespacesToInclude()) {
            if (!IsNothingLeft()) NarrowByTags(search_.tags_.GetTagIdsOfNamespace(tag_domain_, tag_namespace));
        }
        for (const std::string& wildcard : context_.GetWildcardsToInclude()) {
            if (!IsNothingLeft()) NarrowByTags(search_.tags_.GetTagIdsOfWildcard(tag_domain_, wildcard));
        }
    }

    void ExcludeTags() {
        auto remove = [this](const std::vector<TagId>& tag_ids) {
            Remove(search_.tags_.Find(tag_domain_, tag_ids, Candidates()));
        };
        for (const std::string& tag : context_.GetTagsToExclude()) remove(search_.tags_.GetTagIds(tag_domain_, tag));
        for (const std::string& tag_namespace : context_.GetNamespacesToExclude()) {
            remove(search_.tags_.GetTagIdsOfNamespace(tag_domain_, tag_namespace));
        }
        for (const std::string& wildcard : context_.GetWildcardsToExclude()) {
            remove(search_.tags_.GetTagIdsOfWildcard(tag_domain_, wildcard));
        }
    }

    void ApplyNumberOfTags() {
        const RangeTest<int64_t>& num_tags = terms_.num_tags;
        if (num_tags.IsEmpty() || IsNothingLeft()) return;
        auto passes = [&num_tags](int64_t count) {
            return !(num_tags.minimum && count <= *num_tags.minimum) && !(num_tags.exact && count != *num_tags.exact) &&
                   !(num_tags.maximum && count >= *num_tags.maximum);
        };
        bool only_any_or_none = (!num_tags.minimum || num_tags.minimum == 0) &&
                                (!num_tags.exact || num_tags.exact == 0) &&
                                (!num_tags.maximum || num_tags.maximum == 1);
        if (only_any_or_none) {
            HashIds tagged = search_.tags_.FindTagged(tag_domain_, Candidates());
            if (num_tags.minimum) Narrow(tagged);
            if (num_tags.exact || num_tags.maximum) Remove(tagged);
            return;
        }
        HashIds passing, failing;
        for (auto [hash_id, count] : search_.tags_.CountTags(tag_domain_, *candidates_)) {
            (passes(count) ? passing : failing).push_back(hash_id);
        }
        if (passes(0)) {
            Remove(failing);
        } else {
            Narrow(std::move(passing));
        }
    }

    void ApplyTagAsNumber() {
        for (const TagNumberTest& test : terms_.tag_numbers) NarrowByTags(search_.tags_.GetTagIdsOfNumbers(test));
    }

    // ---- ratings

    static bool IsNotRated(const RatingTest& test) {
        const auto* text = std::get_if<std::string>(&test.value);
        return text && *text == "not rated";
    }

    // Half of the way from one rating to the next.
    double GetHalfStep(ServiceId service_id) {
        auto service = std::dynamic_pointer_cast<ServiceLocalRatingNumerical>(services_.GetService(service_id));
        if (!service) return 0.5;
        int steps = service->GetNumStars() - (service->AllowZero() ? 0 : 1);
        return steps > 0 ? 0.5 / steps : 0.5;
    }

    HashIds FindRated(const RatingTest& test) {
        auto service_id = services_.FindServiceId(test.service_key);
        if (!service_id) return {};
        std::string of_service = "service_id = " + std::to_string(*service_id);
        const auto* text = std::get_if<std::string>(&test.value);
        if (text && (*text == "rated" || *text == "not rated")) return Select("local_ratings", of_service);

        double value = 0;
        if (text) {
            auto [end, error] = std::from_chars(text->data(), text->data() + text->size(), value);
            if (error != std::errc() || end != text->data() + text->size()) return {};
        } else {
            value = std::get<double>(test.value);
        }
        double half = GetHalfStep(*service_id);
        auto select = [&](const std::string& condition, const std::vector<double>& values) {
            return Select("local_ratings", fmt::format("{} AND {}", of_service, condition), values);
        };
        if (test.op == LESS) return select("rating <= ?", {value - half});
        if (test.op == MORE) return select("rating > ?", {value + half});
        if (test.op == EQUAL) return select("rating > ? AND rating <= ?", {value - half, value + half});
        if (test.op == ABOUT) {
            return select("rating > ? AND rating < ?", {(value - half) * 0.8, (value + half) * 1.2});
        }
        return {};
    }

    // ---- relations and views. Most files have none of either, and no row that says so.

    static bool CanBeZero(Comparison op, double value) {
        return op == LESS || (value == 0 && (op == EQUAL || op == ABOUT));
    }

    HashIds FindRelated(const RelationshipCountTest& test, bool passing) {
        auto passes = [&](int64_t count) {
            auto value = static_cast<double>(test.count);
            if (test.op != ABOUT) return Passes(count, test.op, value);
            return test.count == 0 ? count == 0 : double(count) > value * 0.8 && double(count) < value * 1.2;
        };
        if (!passing && !passes(0)) return *candidates_;  // "less than 0"
        std::vector<HashId> found;
        auto domain = in_all_known_files_ ? std::nullopt : file_service_id_;
        for (auto [hash_id, count] : search_.relationships_.Count(test.duplicate_type, domain)) {
            if (passes(count) == passing) found.push_back(hash_id);
        }
        return MakeHashIds(std::move(found));
    }

    HashIds FindViewed(const ViewingStatsTest& test, bool passing) {
        std::string column;
        for (const char* location : {"media", "preview"}) {
            if (std::ranges::find(test.locations, location) == test.locations.end()) continue;
            column += fmt::format("{}{}_{}", column.empty() ? "" : " + ", location,
                                  test.view_type == "views" ? "views" : "viewtime");
        }
        auto passes = [&](double number) {
            if (test.op != ABOUT) return Passes(number, test.op, test.value);
            return number >= std::trunc(test.value * 0.8) && number <= std::trunc(test.value * 1.2);
        };
        if (column.empty()) return passing ? HashIds() : *candidates_;
        if (!passing && !passes(0)) return *candidates_;
        std::vector<HashId> found;
        for (auto [hash_id, number] :
             db_.Query<HashId, double>(fmt::format("SELECT hash_id, {} FROM file_viewing_stats;", column))) {
            if (passes(number) == passing) found.push_back(hash_id);
        }
        return MakeHashIds(std::move(found));
    }

    // ---- others

    void IncludeSimilarFiles(const SimilarToTest& test) {
        std::vector<HashId> found;
        for (HashId hash_id : search_.definitions_.FindHashIds(test.hashes)) {
            for (auto [similar, distance] : search_.perceptual_hashes_.Search(hash_id, test.max_hamming)) {
                found.push_back(similar);
            }
        }
        Narrow(MakeHashIds(std::move(found)));
    }

    void ApplyFileService(const FileServiceTest& test) {
        auto service_id = services_.FindServiceId(test.service_key);
        if (!service_id) {
            if (test.is) Narrow({});
            return;
        }
        const char* table = test.status == CONTENT_STATUS_CURRENT ? "current_files" : "file_transfers";
        NarrowOrRemove(test.is, Select(table, "service_id = " + std::to_string(*service_id)));
    }

    // Only local files can be archived.
    void ApplyLocal() {
        bool must_be_local = terms_.local || terms_.archive;
        if (!must_be_local && !terms_.not_local) return;
        if (Contains(LOCAL_FILE_SERVICES, services_.GetServiceType(*file_service_id_))) {
            if (terms_.not_local) Narrow({});
            return;
        }
        HashIds local = SelectCurrentFiles(COMBINED_LOCAL_FILE_SERVICE_KEY);
        if (must_be_local) Narrow(local);
        if (terms_.not_local) Remove(local);
    }

    HashIds FindByURL(const KnownURLsTest& test) {
        std::function<bool(std::string_view)> matches;
        if (test.rule_type == "url_class" || test.rule_type == "url_match") {
            matches = search_.client_.MakeURLClassTest(test.rule);
        } else {
            matches = [regex = Regex(test.rule)](std::string_view url) { return regex.IsIn(url); };
        }
        std::vector<HashId> found;
        db_.ForEachFromList<HashId, std::string_view>(
            "SELECT hash_id, url FROM url_map CROSS JOIN urls USING (url_id) WHERE hash_id IN {};", *candidates_,
            [&](HashId hash_id, std::string_view url) {
                if (matches(url)) found.push_back(hash_id);
            });
        return MakeHashIds(std::move(found));
    }

    FileSearch& search_;
    Sqlite& db_;
    ServiceTables& services_;
    const FileSearchContext& context_;
    const FileSystemPredicates& terms_;
    const std::function<bool()> cancelled_;
    const bool in_all_known_files_;
    const std::optional<ServiceId> file_service_id_;
    const FilesByTag::Domain tag_domain_;
    const SqlConditions info_conditions_;
    SqlConditions timestamp_conditions_;

    std::optional<HashIds> candidates_;
    bool in_domain_ = false;  // all candidates are in the file service
    bool ors_are_done_ = false;
};

void FileSearch::ServeActions(ActionHandlers& actions) {
    actions.Serve(action::file_query_ids, &FileSearch::Find, this);
}

std::vector<HashId> FileSearch::Find(const FileQuery& query) {
    if (query.is_users) client_.ResetIdleTimer();
    auto cancelled = [&query] { return query.job_key && query.job_key->IsCancelled(); };
    Sqlite::CancelReads cancel(db_, cancelled);
    try {
        std::optional<HashIds> among;
        if (query.query_hash_ids) among = MakeHashIds(*query.query_hash_ids);
        std::vector<HashId> found = Run(*this, *query.context, cancelled).Find(std::move(among), false);
        if (query.sort_by) SortByArrival(found, *query.sort_by);

        std::optional<int64_t> implicit_limit;
        if (query.apply_implicit_limit) {
            implicit_limit = client_.GetOptions().GetNoneableInteger("forced_search_limit");
        }
        if (auto limit = query.context->GetSystemPredicates().GetLimit(implicit_limit)) {
            if (!query.sort_by) {
                KeepRandom(found, *limit);
            } else if (static_cast<int64_t>(found.size()) > *limit) {
                found.resize(static_cast<size_t>(std::max<int64_t>(*limit, 0)));
            }
        }
        return found;
    } catch (const CancelledException&) {
        return {};
    }
}

// The one order that the database knows. Files that are not in "my files" never arrived there, and drop out.
void FileSearch::SortByArrival(std::vector<HashId>& hash_ids, const MediaSort& sort) {
    if (sort.GetType() != MediaSort::Type(SORT_FILES_BY_IMPORT_TIME)) return;
    std::vector<std::pair<int64_t, HashId>> arrivals;
    const std::string select = "SELECT timestamp, hash_id FROM current_files WHERE service_id = " +
                               std::to_string(services_.GetServiceId(LOCAL_FILE_SERVICE_KEY));
    if (hash_ids.size() < MAX_FILES_TO_LOOK_UP) {
        db_.ForEachFromList<int64_t, HashId>(
            select + " AND hash_id IN {};", hash_ids,
            [&](int64_t timestamp, HashId hash_id) { arrivals.emplace_back(timestamp, hash_id); });
    } else {
        for (auto [timestamp, hash_id] : db_.Query<int64_t, HashId>(select + ";")) {
            if (std::ranges::binary_search(hash_ids, hash_id)) arrivals.emplace_back(timestamp, hash_id);
        }
    }
    std::ranges::sort(arrivals);
    if (sort.IsDescending()) std::ranges::reverse(arrivals);
    hash_ids.clear();
    for (auto [timestamp, hash_id] : arrivals) hash_ids.push_back(hash_id);
}

}  // namespace tarvel::client
