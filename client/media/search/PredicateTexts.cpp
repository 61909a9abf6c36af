// The texts of predicates.

#include <fmt/format.h>

#include "client/core/display/Ratings.h"
#include "client/core/services/KnownServices.h"
#include "client/core/tag_rules/TagSiblings.h"
#include "client/core/tags/TagDisplay.h"
#include "client/media/search/NumberPredicates.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Tags.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

using enum Comparison;

std::string GetCountText(const PredicateCount& count, const char* sign) {
    if (count.minimum <= 0) return "";
    const std::string maximum = count.maximum ? "-" + ToHumanInt(*count.maximum) : "";
    return fmt::format(" ({}{}{})", sign, ToHumanInt(count.minimum), maximum);
}

const char* GetComparisonWords(Comparison op) {
    if (op == LESS) return " less than ";
    if (op == MORE) return " more than ";
    return op == ABOUT ? " about " : " ";
}

constexpr TextLookup<PredicateType, 22> OTHER_NAMES{{{
    {PREDICATE_TYPE_SYSTEM_EVERYTHING, "everything"},
    {PREDICATE_TYPE_SYSTEM_INBOX, "inbox"},
    {PREDICATE_TYPE_SYSTEM_ARCHIVE, "archive"},
    {PREDICATE_TYPE_SYSTEM_UNTAGGED, "untagged"},
    {PREDICATE_TYPE_SYSTEM_LOCAL, "local"},
    {PREDICATE_TYPE_SYSTEM_NOT_LOCAL, "not local"},
    {PREDICATE_TYPE_SYSTEM_DIMENSIONS, "dimensions"},
    {PREDICATE_TYPE_SYSTEM_RATIO, "ratio"},
    {PREDICATE_TYPE_SYSTEM_LIMIT, "limit"},
    {PREDICATE_TYPE_SYSTEM_AGE, "time imported"},
    {PREDICATE_TYPE_SYSTEM_KNOWN_URLS, "known url"},
    {PREDICATE_TYPE_SYSTEM_HAS_AUDIO, "has audio"},
    {PREDICATE_TYPE_SYSTEM_HASH, "hash"},
    {PREDICATE_TYPE_SYSTEM_MIME, "filetype"},
    {PREDICATE_TYPE_SYSTEM_RATING, "rating"},
    {PREDICATE_TYPE_SYSTEM_SIMILAR_TO, "similar to"},
    {PREDICATE_TYPE_SYSTEM_FILE_SERVICE, "file service"},
    {PREDICATE_TYPE_SYSTEM_TAG_AS_NUMBER, "tag as number"},
    {PREDICATE_TYPE_SYSTEM_FILE_RELATIONSHIPS, "file relationships"},
    {PREDICATE_TYPE_SYSTEM_FILE_RELATIONSHIPS_COUNT, "num file relationships"},
    {PREDICATE_TYPE_SYSTEM_FILE_RELATIONSHIPS_KING, ""},
    {PREDICATE_TYPE_SYSTEM_FILE_VIEWING_STATS, "file viewing statistics"},
}}};

const char* GetName(PredicateType type) {
    const auto* number = FindNumberPredicate(type);
    return number ? number->name : OTHER_NAMES[type];
}

std::string GetMimesText(const Mimes& mimes) {
    std::set<Mime> wanted(mimes.begin(), mimes.end());
    if (wanted == std::set<Mime>(SEARCHABLE_MIMES.begin(), SEARCHABLE_MIMES.end())) return "anything";
    for (std::span<const Mime> group : {std::span<const Mime>(APPLICATIONS), std::span<const Mime>(AUDIO),
                                        std::span<const Mime>(IMAGES), std::span<const Mime>(VIDEO)}) {
        std::set<Mime> searchable;
        for (Mime mime : group) {
            if (Contains(SEARCHABLE_MIMES, mime)) searchable.insert(mime);
        }
        if (wanted == searchable) return GetMimeGroupText(group);
    }
    std::vector<std::string> names;
    for (Mime mime : mimes) names.emplace_back(mime_string_lookup[mime]);
    return JoinTexts(names, ", ");
}

std::string GetRatingValueText(const RatingTest& test, const KnownService& service) {
    if (const auto* words = std::get_if<std::string>(&test.value)) return *words;
    double rating = std::get<double>(test.value);
    if (service.type == LOCAL_RATING_LIKE || service.type == RATING_LIKE_REPOSITORY) {
        if (rating == 0) return "dislike";
        if (rating == 1) return "like";
    }
    if (service.num_stars <= 0) return DumpJson(rating);
    int stars = GetNumStarsOn(rating, service.num_stars, service.allow_zero);
    return ConvertValueRangeToPrettyString(stars, service.num_stars);
}

// The text of a value, after "system:".
struct ValueText {
    PredicateType type;
    const KnownServices* services;

    std::string operator()(std::monostate) const { return GetName(type); }
    std::string operator()(const std::string& text) const { return text; }
    std::string operator()(int64_t limit) const { return "limit is " + ToHumanInt(limit); }
    std::string operator()(bool value) const {
        if (type == PREDICATE_TYPE_SYSTEM_HAS_AUDIO) return value ? "has audio" : "does not have audio";
        return value ? "is the best quality file of its duplicate group"
                     : "is not the best quality file of its duplicate group";
    }
    std::string operator()(const NumberTest& test) const {
        std::string value = type == PREDICATE_TYPE_SYSTEM_DURATION ? ConvertMillisecondsToPrettyTime(test.value)
                                                                   : ToHumanInt(test.value);
        return fmt::format("{} {} {}", GetName(type), comparison_string_lookup[test.op], value);
    }
    std::string operator()(const UnitTest& test) const {
        const std::string unit = type == PREDICATE_TYPE_SYSTEM_NUM_PIXELS ? " " + ConvertIntToPixels(test.unit)
                                                                          : ConvertIntToUnit(test.unit).value_or("B");
        return fmt::format("{} {} {}{}", GetName(type), comparison_string_lookup[test.op], ToHumanInt(test.number),
                           unit);
    }
    std::string operator()(const AgeTest& age) const {
        const char* when = age.op == LESS ? "since" : age.op == MORE ? "before" : "around";
        double seconds = age.hours * 3600.0 + age.days * 86400.0 + age.months * 2592000.0 + age.years * 31104000.0;
        return fmt::format("{}: {} {} ago", GetName(type), when, TimeDeltaToPrettyTimeDelta(seconds));
    }
    std::string operator()(const DateTest& date) const {
        const char* when = date.op == LESS    ? "before"
                           : date.op == MORE  ? "since"
                           : date.op == EQUAL ? "on the day of"
                                              : "a month either side of";
        return fmt::format("{}: {} {:04}/{:02}/{:02}", GetName(type), when, date.year, date.month, date.day);
    }
    std::string operator()(const HashTest& test) const {
        if (test.hashes.size() == 1) return fmt::format("{} hash is {}", test.hash_type, test.hashes.front().ToHex());
        return fmt::format("{} hash is in {} hashes", test.hash_type, ToHumanInt(std::ssize(test.hashes)));
    }
    std::string operator()(const RatioTest& test) const {
        return fmt::format("ratio {} {}:{}", comparison_string_lookup[test.op], test.width, test.height);
    }
    std::string operator()(const Mimes& mimes) const { return "filetype is " + GetMimesText(mimes); }
    std::string operator()(const RatingTest& test) const {
        auto service = services ? services->FindKnownService(test.service_key) : std::nullopt;
        if (!service) return "unknown rating service system predicate";
        return fmt::format("rating for {} {} {}", service->name, comparison_string_lookup[test.op],
                           GetRatingValueText(test, *service));
    }
    std::string operator()(const SimilarToTest& test) const {
        return fmt::format("similar to {} using max hamming of {}", ToHumanCount(std::ssize(test.hashes), "file"),
                           test.max_hamming);
    }
    std::string operator()(const FileServiceTest& test) const {
        auto service = services ? services->FindKnownService(test.service_key) : std::nullopt;
        if (!service) return "unknown file service system predicate";
        return fmt::format("{} {} {}", test.is ? "is" : "is not",
                           test.status == CONTENT_STATUS_PENDING ? "pending to" : "currently in", service->name);
    }
    std::string operator()(const RelationshipCountTest& test) const {
        return fmt::format("num file relationships - has{}{} {}", GetComparisonWords(test.op), ToHumanInt(test.count),
                           duplicate_type_string_lookup[test.duplicate_type]);
    }
    std::string operator()(const TagAsNumberTest& test) const {
        return fmt::format("{}{}{}", test.tag_namespace.empty() ? "tag" : test.tag_namespace,
                           GetComparisonWords(test.op), ToHumanInt(test.number));
    }
    std::string operator()(const KnownURLsTest& test) const { return test.description; }
    std::string operator()(const ViewingStatsTest& test) const {
        std::string domain = "unknown";
        if (test.locations.size() == 2) domain = "all";
        if (test.locations.size() == 1) domain = test.locations.front();
        std::string value = test.view_type == "views" ? ToHumanInt(static_cast<int64_t>(test.value))
                                                      : TimeDeltaToPrettyTimeDelta(test.value);
        return fmt::format("{} {}{}{}", domain, test.view_type, comparison_string_lookup[test.op], value);
    }
    std::string operator()(const std::shared_ptr<const Predicates>&) const { return ""; }
};

}  // namespace

std::string Predicate::ToString() const {
    return ToString(TextContext());
}

std::string Predicate::ToString(const TextContext& context) const {
    std::string count;
    if (context.with_count) count = GetCountText(current_, "") + GetCountText(pending_, "+");
    if (IsSystemPredicate()) {
        std::string text = std::visit(ValueText{type_, context.services}, value_);
        return RenderTag(CombineTag("system", text), context.render_for_user) + count;
    }

    if (type_ == PREDICATE_TYPE_OR_CONTAINER) {
        std::string text = context.or_under_construction ? "OR: " : "";
        TextContext member_context = context;
        member_context.or_under_construction = false;
        const char* separator = "";
        for (const Predicate& member : GetORMembers()) {
            text += separator + member.ToString(member_context);
            separator = " OR ";
        }
        return text;
    }

    const auto* value = std::get_if<std::string>(&value_);
    if (!value) return "";
    std::string sign = inclusive_ ? "" : "-";
    switch (type_) {
        case PREDICATE_TYPE_TAG: {
            std::string text = sign + RenderTag(*value, context.render_for_user) + count;
            if (!context.siblings || !context.sibling_service_key) return text;
            std::string sibling = context.siblings->CollapseTag(*context.sibling_service_key, *value);
            if (sibling == *value) return text;
            return fmt::format("{} (will display as {})", text, RenderTag(sibling, context.render_for_user));
        }
        case PREDICATE_TYPE_PARENT:
            return fmt::format("    {}{}", RenderTag(*value, context.render_for_user), count);
        case PREDICATE_TYPE_NAMESPACE:
            return sign + RenderTag(CombineTag(*value, "*anything*"), context.render_for_user);
        case PREDICATE_TYPE_WILDCARD:
            return sign + *value + " (wildcard search)";
        default:
            return *value;
    }
}

std::vector<std::pair<std::string, std::string>> Predicate::GetTextsAndNamespaces(const TextContext& context) const {
    if (type_ != PREDICATE_TYPE_OR_CONTAINER) return {{ToString(context), GetNamespace()}};
    std::vector<std::pair<std::string, std::string>> texts;
    if (context.or_under_construction) texts.emplace_back("OR: ", "system");
    TextContext member_context = context;
    member_context.or_under_construction = false;
    bool first = true;
    for (const Predicate& member : GetORMembers()) {
        if (!std::exchange(first, false)) texts.emplace_back(" OR ", "system");
        texts.emplace_back(member.ToString(member_context), member.GetNamespace());
    }
    return texts;
}

}  // namespace tarvel::client
