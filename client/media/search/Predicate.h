#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "client/core/ClientConstants.h"
#include "client/media/search/Comparison.h"
#include "foundation/base/model/Mimes.h"
#include "foundation/base/serialisation/Serialisable.h"

namespace tarvel::client {

class Predicate;
class KnownServices;
class TagSiblings;

// ---- the values of predicates

struct NumberTest {  // number of tags or words, width, height, duration in milliseconds
    Comparison op;
    int64_t value;
    auto operator<=>(const NumberTest&) const = default;
};
struct UnitTest {  // file size in bytes, number of pixels
    Comparison op;
    int64_t number;
    int64_t unit;
    auto operator<=>(const UnitTest&) const = default;
};
struct AgeTest {
    Comparison op;
    int years, months, days, hours;
    auto operator<=>(const AgeTest&) const = default;
};
struct DateTest {
    Comparison op;
    int year, month, day;
    auto operator<=>(const DateTest&) const = default;
};
struct HashTest {
    std::vector<Bytes> hashes;
    std::string hash_type;  // "sha256", "md5", "sha1" or "sha512"
    auto operator<=>(const HashTest&) const = default;
};
struct RatioTest {
    Comparison op;
    int64_t width, height;
    auto operator<=>(const RatioTest&) const = default;
};
struct RatingTest {
    Comparison op;
    std::variant<std::string, double> value;  // "rated", "not rated", or a rating
    ServiceKey service_key;
    auto operator<=>(const RatingTest&) const = default;
};
struct SimilarToTest {
    std::vector<Hash> hashes;
    int max_hamming;
    auto operator<=>(const SimilarToTest&) const = default;
};
struct FileServiceTest {
    bool is;
    ContentStatus status;  // current or pending
    ServiceKey service_key;
    auto operator<=>(const FileServiceTest&) const = default;
};
struct RelationshipCountTest {
    Comparison op;
    int64_t count;
    DuplicateType duplicate_type;
    auto operator<=>(const RelationshipCountTest&) const = default;
};
struct TagAsNumberTest {
    std::string tag_namespace;
    Comparison op;
    int64_t number;
    auto operator<=>(const TagAsNumberTest&) const = default;
};
struct KnownURLsTest {
    bool has;
    std::string rule_type;  // "regex" with a pattern, or "url_class" with the tuple of a URL class
    std::string rule;       // the pattern, or the object as JSON text
    std::string description;
    auto operator<=>(const KnownURLsTest&) const = default;
};
struct ViewingStatsTest {
    std::string view_type;               // "views" or "viewtime"
    std::vector<std::string> locations;  // of "media" and "preview"
    Comparison op;
    double value;  // a count, or seconds
    auto operator<=>(const ViewingStatsTest&) const = default;
};
using Mimes = std::vector<Mime>;
using Predicates = std::vector<Predicate>;

// Nothing (also the menu entry of a kind whose value is not chosen yet); a text (tag, namespace, wildcard, label); a
// number (limit); a flag (has audio, best of its duplicates); or one of the above.
using PredicateValue =
    std::variant<std::monostate, std::string, int64_t, bool, NumberTest, UnitTest, AgeTest, DateTest, HashTest,
                 RatioTest, Mimes, RatingTest, SimilarToTest, FileServiceTest, RelationshipCountTest, TagAsNumberTest,
                 KnownURLsTest, ViewingStatsTest, std::shared_ptr<const Predicates> /* OR */>;

// How many files have a tag: exactly the minimum, or between both when there is a maximum.
struct PredicateCount {
    int64_t minimum = 0;
    std::optional<int64_t> maximum;
    bool operator==(const PredicateCount&) const = default;
};
PredicateCount MergeCounts(const PredicateCount& a, const PredicateCount& b);

// One term of a file search, or one entry of an autocomplete list. A value type: copies are independent. Equality,
// order and hash go by type, value and inclusiveness; counts take no part and are not stored.
class Predicate : public Serialisable<Predicate, SERIALISABLE_TYPE_PREDICATE, 3> {
public:
    explicit Predicate(PredicateType type = PREDICATE_TYPE_SYSTEM_EVERYTHING, PredicateValue value = {},
                       bool inclusive = true, PredicateCount current = {}, PredicateCount pending = {});
    static Predicate Or(Predicates members);

    PredicateType GetType() const { return type_; }
    const PredicateValue& GetValue() const { return value_; }
    template <class Value>
    const Value& GetValue() const {
        return std::get<Value>(value_);
    }
    bool HasValue() const { return !std::holds_alternative<std::monostate>(value_); }
    bool IsSystemPredicate() const { return Contains(SYSTEM_PREDICATES, type_); }
    const Predicates& GetORMembers() const;
    bool IsInclusive() const { return inclusive_; }
    void SetInclusive(bool inclusive) { inclusive_ = inclusive; }

    int64_t GetCount() const { return current_.minimum + pending_.minimum; }
    const PredicateCount& GetCurrentCount() const { return current_; }
    const PredicateCount& GetPendingCount() const { return pending_; }
    bool HasNonZeroCount() const { return current_.minimum > 0 || pending_.minimum > 0; }
    void AddCounts(const Predicate& other);

    Predicate GetCountlessCopy() const;
    Predicate GetUnnamespacedCopy() const;
    std::optional<Predicate> GetInverseCopy() const;  // "inbox" for "archive"; nothing where there is no opposite
    std::string GetNamespace() const;

    // What texts need to know of the running client. Without it services read as unknown and tags as they are stored.
    struct TextContext {
        const KnownServices* services = nullptr;
        const TagSiblings* siblings = nullptr;
        std::optional<ServiceKey> sibling_service_key;  // adds what the tag will display as there
        bool with_count = true;
        bool render_for_user = false;
        bool or_under_construction = false;
    };
    std::string ToString() const;
    std::string ToString(const TextContext& context) const;
    // Returns the pieces of the text, each with the namespace that decides its colour.
    std::vector<std::pair<std::string, std::string>> GetTextsAndNamespaces(const TextContext& context) const;

    friend bool operator==(const Predicate& a, const Predicate& b);
    friend bool operator<(const Predicate& a, const Predicate& b);
    size_t GetHashValue() const;

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;
    std::pair<int, JsonValue> UpdateSerialisableInfo(int version, JsonValue old_info) override;

private:
    PredicateType type_;
    PredicateValue value_;
    bool inclusive_;
    PredicateCount current_;
    PredicateCount pending_;
};

inline const Predicate SYSTEM_PREDICATE_INBOX{PREDICATE_TYPE_SYSTEM_INBOX};
inline const Predicate SYSTEM_PREDICATE_ARCHIVE{PREDICATE_TYPE_SYSTEM_ARCHIVE};
inline const Predicate SYSTEM_PREDICATE_LOCAL{PREDICATE_TYPE_SYSTEM_LOCAL};
inline const Predicate SYSTEM_PREDICATE_NOT_LOCAL{PREDICATE_TYPE_SYSTEM_NOT_LOCAL};

// The tag predicates whose tags the search text finds (FilterTagsBySearchText), in their order.
Predicates FilterPredicatesBySearchText(const ServiceKey& tag_service_key, std::string_view search_text,
                                        const Predicates& predicates, const TagSiblings* siblings);
// The most frequent first; equal counts keep their order.
void SortPredicates(Predicates& predicates);
// Equal ones become one with the sum of their counts, where the first of them stood. On demand, subtags that several
// namespaces share get an entry without a namespace.
Predicates MergePredicates(const Predicates& predicates, bool add_namespaceless = false);

}  // namespace tarvel::client

template <>
struct std::hash<tarvel::client::Predicate> {
    size_t operator()(const tarvel::client::Predicate& predicate) const { return predicate.GetHashValue(); }
};
