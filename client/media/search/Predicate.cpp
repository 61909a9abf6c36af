#include "client/media/search/Predicate.h"

#include <algorithm>
#include <cmath>
#include <tuple>
#include <unordered_map>

#include "client/core/tag_rules/TagSearch.h"
#include "client/media/search/NumberPredicates.h"
#include "foundation/base/StableSort.h"
#include "foundation/base/serialisation/SerialisableList.h"
#include "foundation/base/text/Tags.h"

namespace tarvel::client {

namespace {

const auto NO_PREDICATES = std::make_shared<const Predicates>();

template <class Value>
const Value* Get(const PredicateValue& value) {
    return std::get_if<Value>(&value);
}

const Predicates* GetMembers(const PredicateValue& value) {
    const auto* members = Get<std::shared_ptr<const Predicates>>(value);
    return members ? members->get() : nullptr;
}

// ---- stored forms. Most values are the list of their fields.

template <class Value>
JsonValue WriteFields2(const Value& value) {
    const auto& [a, b] = value;
    return ToJsonList(a, b);
}
template <class Value>
JsonValue WriteFields3(const Value& value) {
    const auto& [a, b, c] = value;
    return ToJsonList(a, b, c);
}
template <class Value>
Value ReadFields2(const JsonValue& json) {
    Value value{};
    auto& [a, b] = value;
    ReadJsonList(json, a, b);
    return value;
}
template <class Value>
Value ReadFields3(const JsonValue& json) {
    Value value{};
    auto& [a, b, c] = value;
    ReadJsonList(json, a, b, c);
    return value;
}

struct WriteValue {
    JsonValue operator()(std::monostate) const { return nullptr; }
    JsonValue operator()(const std::string& value) const { return ToJson(value); }
    JsonValue operator()(int64_t value) const { return value; }
    JsonValue operator()(bool value) const { return value; }
    JsonValue operator()(const Mimes& value) const { return ToJson(value); }
    JsonValue operator()(const AgeTest& age) const {
        return ToJsonList(age.op, "delta", ToJsonList(age.years, age.months, age.days, age.hours));
    }
    JsonValue operator()(const DateTest& date) const {
        return ToJsonList(date.op, "date", ToJsonList(date.year, date.month, date.day));
    }
    JsonValue operator()(const RatingTest& rating) const {
        JsonValue value = std::visit([](const auto& content) { return ToJson(content); }, rating.value);
        return ToJsonList(rating.op, value, rating.service_key);
    }
    JsonValue operator()(const KnownURLsTest& test) const {
        JsonValue rule = test.rule_type == "regex" ? ToJson(test.rule) : ParseJson(test.rule);
        return ToJsonList(test.has, test.rule_type, rule, test.description);
    }
    JsonValue operator()(const ViewingStatsTest& test) const {
        JsonValue value = test.value;
        if (test.view_type == "views") value = static_cast<int64_t>(test.value);
        return ToJsonList(test.view_type, test.locations, test.op, value);
    }
    JsonValue operator()(const std::shared_ptr<const Predicates>& members) const {
        std::vector<std::shared_ptr<Predicate>> copies;
        for (const Predicate& member : *members) copies.push_back(std::make_shared<Predicate>(member));
        return SerialisableList(copies).GetSerialisableTuple();
    }
    JsonValue operator()(const NumberTest& value) const { return WriteFields2(value); }
    JsonValue operator()(const HashTest& value) const { return WriteFields2(value); }
    JsonValue operator()(const SimilarToTest& value) const { return WriteFields2(value); }
    template <class Value>
    JsonValue operator()(const Value& value) const {
        return WriteFields3(value);
    }
};

PredicateValue ReadTime(const JsonValue& json) {
    const JsonValue& parts = At(json, 2);
    if (AsText(At(json, 1)) == "date") {
        DateTest date{FromJson<Comparison>(At(json, 0)), 0, 0, 0};
        ReadJsonList(parts, date.year, date.month, date.day);
        return date;
    }
    AgeTest age{FromJson<Comparison>(At(json, 0)), 0, 0, 0, 0};
    ReadJsonList(parts, age.years, age.months, age.days, age.hours);
    return age;
}

PredicateValue ReadRating(const JsonValue& json) {
    RatingTest rating;
    JsonValue value;
    ReadJsonList(json, rating.op, value, rating.service_key);
    if (value.is_string()) {
        rating.value = FromJson<std::string>(value);
    } else if (value.is_bool()) {
        rating.value = value.get_bool() ? 1.0 : 0.0;
    } else {
        rating.value = FromJson<double>(value);
    }
    return rating;
}

PredicateValue ReadKnownURLs(const JsonValue& json) {
    KnownURLsTest test;
    JsonValue rule;
    ReadJsonList(json, test.has, test.rule_type, rule, test.description);
    if (test.rule_type == "url_match") test.rule_type = "url_class";  // what it was called once
    test.rule = test.rule_type == "regex" ? FromJson<std::string>(rule) : DumpJson(rule);
    return test;
}

PredicateValue ReadViewingStats(const JsonValue& json) {
    ViewingStatsTest test;
    ReadJsonList(json, test.view_type, test.locations, test.op, test.value);
    if (!(std::abs(test.value) < 1e15)) throw SerialisationException("Nothing was viewed that often!");
    return test;
}

PredicateValue ReadValue(PredicateType type, const JsonValue& json) {
    if (json.is_null() && Contains(SYSTEM_PREDICATES, type)) return {};
    switch (type) {
        case PREDICATE_TYPE_TAG:
        case PREDICATE_TYPE_NAMESPACE:
        case PREDICATE_TYPE_PARENT:
        case PREDICATE_TYPE_WILDCARD:
        case PREDICATE_TYPE_LABEL:
            return FromJson<std::string>(json);
        case PREDICATE_TYPE_SYSTEM_LIMIT:
            return FromJson<int64_t>(json);
        case PREDICATE_TYPE_SYSTEM_HAS_AUDIO:
        case PREDICATE_TYPE_SYSTEM_FILE_RELATIONSHIPS_KING:
            return FromJson<bool>(json);
        case PREDICATE_TYPE_SYSTEM_SIZE:
        case PREDICATE_TYPE_SYSTEM_NUM_PIXELS:
            return ReadFields3<UnitTest>(json);
        case PREDICATE_TYPE_SYSTEM_AGE:
            return ReadTime(json);
        case PREDICATE_TYPE_SYSTEM_HASH:
            return ReadFields2<HashTest>(json);
        case PREDICATE_TYPE_SYSTEM_RATIO:
            return ReadFields3<RatioTest>(json);
        case PREDICATE_TYPE_SYSTEM_MIME:
            return json.is_array() ? FromJson<Mimes>(json) : Mimes{FromJson<Mime>(json)};
        case PREDICATE_TYPE_SYSTEM_RATING:
            return ReadRating(json);
        case PREDICATE_TYPE_SYSTEM_SIMILAR_TO:
            return ReadFields2<SimilarToTest>(json);
        case PREDICATE_TYPE_SYSTEM_FILE_SERVICE:
            return ReadFields3<FileServiceTest>(json);
        case PREDICATE_TYPE_SYSTEM_FILE_RELATIONSHIPS_COUNT:
            return ReadFields3<RelationshipCountTest>(json);
        case PREDICATE_TYPE_SYSTEM_TAG_AS_NUMBER:
            return ReadFields3<TagAsNumberTest>(json);
        case PREDICATE_TYPE_SYSTEM_KNOWN_URLS:
            return ReadKnownURLs(json);
        case PREDICATE_TYPE_SYSTEM_FILE_VIEWING_STATS:
            return ReadViewingStats(json);
        case PREDICATE_TYPE_OR_CONTAINER: {
            Predicates members;
            for (const auto& member : CreateFromSerialisableTuple<SerialisableList>(json)->As<Predicate>()) {
                members.push_back(*member);
            }
            return std::make_shared<const Predicates>(std::move(members));
        }
        default:
            if (FindNumberPredicate(type)) return ReadFields2<NumberTest>(json);
            ThrowWrongJsonKind("no value", json);
    }
}

}  // namespace

PredicateCount MergeCounts(const PredicateCount& a, const PredicateCount& b) {
    if (a.minimum == 0) return b;
    if (b.minimum == 0) return a;
    return {std::max(a.minimum, b.minimum), a.maximum.value_or(a.minimum) + b.maximum.value_or(b.minimum)};
}

Predicate::Predicate(PredicateType type, PredicateValue value, bool inclusive, PredicateCount current,
                     PredicateCount pending)
    : type_(type), value_(std::move(value)), inclusive_(inclusive), current_(current), pending_(pending) {}

Predicate Predicate::Or(Predicates members) {
    return Predicate(PREDICATE_TYPE_OR_CONTAINER, std::make_shared<const Predicates>(std::move(members)));
}

const Predicates& Predicate::GetORMembers() const {
    const Predicates* members = GetMembers(value_);
    return members ? *members : *NO_PREDICATES;
}

void Predicate::AddCounts(const Predicate& other) {
    current_ = MergeCounts(current_, other.current_);
    pending_ = MergeCounts(pending_, other.pending_);
}

Predicate Predicate::GetCountlessCopy() const {
    return Predicate(type_, value_, inclusive_);
}

Predicate Predicate::GetUnnamespacedCopy() const {
    Predicate copy = *this;
    if (type_ == PREDICATE_TYPE_TAG) copy.value_ = SplitTag(GetValue<std::string>()).second;
    return copy;
}

std::optional<Predicate> Predicate::GetInverseCopy() const {
    switch (type_) {
        case PREDICATE_TYPE_SYSTEM_ARCHIVE:
            return Predicate(PREDICATE_TYPE_SYSTEM_INBOX);
        case PREDICATE_TYPE_SYSTEM_INBOX:
            return Predicate(PREDICATE_TYPE_SYSTEM_ARCHIVE);
        case PREDICATE_TYPE_SYSTEM_LOCAL:
            return Predicate(PREDICATE_TYPE_SYSTEM_NOT_LOCAL);
        case PREDICATE_TYPE_SYSTEM_NOT_LOCAL:
            return Predicate(PREDICATE_TYPE_SYSTEM_LOCAL);
        case PREDICATE_TYPE_TAG:
        case PREDICATE_TYPE_NAMESPACE:
        case PREDICATE_TYPE_WILDCARD:
            return Predicate(type_, value_, !inclusive_);
        default:
            return std::nullopt;
    }
}

std::string Predicate::GetNamespace() const {
    if (IsSystemPredicate()) return "system";
    const auto* text = Get<std::string>(value_);
    if (!text) return "";
    switch (type_) {
        case PREDICATE_TYPE_NAMESPACE:
            return *text;
        case PREDICATE_TYPE_TAG:
        case PREDICATE_TYPE_PARENT:
        case PREDICATE_TYPE_WILDCARD:
            return SplitTag(*text).first;
        default:
            return "";
    }
}

bool operator==(const Predicate& a, const Predicate& b) {
    if (a.type_ != b.type_ || a.inclusive_ != b.inclusive_) return false;
    const Predicates* members_a = GetMembers(a.value_);
    const Predicates* members_b = GetMembers(b.value_);
    if (members_a && members_b) return *members_a == *members_b;
    return a.value_ == b.value_;
}

bool operator<(const Predicate& a, const Predicate& b) {
    if (a.type_ != b.type_) return a.type_ < b.type_;
    if (a.inclusive_ != b.inclusive_) return a.inclusive_ < b.inclusive_;
    const Predicates* members_a = GetMembers(a.value_);
    const Predicates* members_b = GetMembers(b.value_);
    if (members_a && members_b) return *members_a < *members_b;
    return a.value_ < b.value_;
}

size_t Predicate::GetHashValue() const {
    size_t hash = static_cast<size_t>(type_) * 2 + inclusive_;
    if (const auto* text = Get<std::string>(value_)) {
        hash ^= std::hash<std::string>{}(*text);
    } else if (HasValue()) {
        hash ^= std::hash<std::string>{}(DumpJson(std::visit(WriteValue(), value_)));
    }
    return hash;
}

JsonValue Predicate::GetSerialisableInfo() const {
    return ToJsonList(type_, std::visit(WriteValue(), value_), inclusive_);
}

void Predicate::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    JsonValue value;
    ReadJsonList(info, type_, value, inclusive_);
    value_ = ReadValue(type_, value);
}

std::pair<int, JsonValue> Predicate::UpdateSerialisableInfo(int version, JsonValue old_info) {
    PredicateType type;
    JsonValue value;
    bool inclusive;
    ReadJsonList(old_info, type, value, inclusive);
    if (version == 1) {
        if (type == PREDICATE_TYPE_SYSTEM_AGE && !value.is_null()) {
            JsonList parts = AsList(value);
            JsonValue op = At(value, 0);
            parts.erase(parts.begin());
            value = ToJsonList(op, "delta", JsonValue(parts));
        }
        return {2, ToJsonList(type, value, inclusive)};
    }
    bool has_hash = type == PREDICATE_TYPE_SYSTEM_HASH || type == PREDICATE_TYPE_SYSTEM_SIMILAR_TO;
    if (has_hash && !value.is_null()) value = ToJsonList(ToJsonList(At(value, 0)), At(value, 1));
    return {3, ToJsonList(type, value, inclusive)};
}

Predicates FilterPredicatesBySearchText(const ServiceKey& tag_service_key, std::string_view search_text,
                                        const Predicates& predicates, const TagSiblings* siblings) {
    const TagSearch search(tag_service_key, std::string(search_text), siblings);
    Predicates found;
    std::ranges::copy_if(predicates, std::back_inserter(found), [&](const Predicate& predicate) {
        return predicate.GetType() == PREDICATE_TYPE_TAG && search.Finds(predicate.GetValue<std::string>());
    });
    return found;
}

void SortPredicates(Predicates& predicates) {
    StableSort(predicates, [](const Predicate& a, const Predicate& b) { return a.GetCount() > b.GetCount(); });
}

Predicates MergePredicates(const Predicates& predicates, bool add_namespaceless) {
    struct Merged {
        Predicates predicates;
        std::vector<int> num_sources;
        std::unordered_map<Predicate, size_t> places;

        void Add(const Predicate& predicate) {
            auto [place, is_new] = places.try_emplace(predicate, predicates.size());
            if (is_new) {
                predicates.push_back(predicate);
                num_sources.push_back(1);
            } else {
                predicates[place->second].AddCounts(predicate);
                ++num_sources[place->second];
            }
        }
    };
    Merged merged;
    for (const Predicate& predicate : predicates) merged.Add(predicate);
    if (!add_namespaceless) return merged.predicates;

    Merged without_namespaces;
    for (const Predicate& predicate : merged.predicates) {
        if (!predicate.HasNonZeroCount()) continue;
        const Predicate copy = predicate.GetUnnamespacedCopy();
        // What stands before a colon in a subtag would be taken for a namespace.
        const bool has_colon =
            copy.GetType() == PREDICATE_TYPE_TAG && copy.GetValue<std::string>().find(':') != std::string::npos;
        if (!has_colon) without_namespaces.Add(copy);
    }
    for (size_t i = 0; i < without_namespaces.predicates.size(); ++i) {
        if (without_namespaces.num_sources[i] < 2) continue;
        const Predicate& predicate = without_namespaces.predicates[i];
        auto [place, is_new] = merged.places.try_emplace(predicate, merged.predicates.size());
        if (is_new) {
            merged.predicates.push_back(predicate);
        } else {
            merged.predicates[place->second] = predicate;
        }
    }
    return merged.predicates;
}

}  // namespace tarvel::client
