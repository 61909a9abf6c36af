#include "client/downloader/parsing/ContentParser.h"

#include <algorithm>

#include <fmt/format.h>

#include "client/downloader/parsing/ResolveURL.h"
#include "foundation/base/StableSort.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

JsonValue WriteAdditionalInfo(const AdditionalInfo& additional_info) {
    struct {
        JsonValue operator()(const TagContent& info) const { return ToJson(info.tag_namespace); }
        JsonValue operator()(const URLContent& info) const { return ToJsonList(info.url_type, info.priority); }
        JsonValue operator()(const HashContent& info) const { return ToJson(info.hash_type); }
        JsonValue operator()(const TimestampContent& info) const { return info.timestamp_type; }
        JsonValue operator()(const TitleContent& info) const { return info.priority; }
        JsonValue operator()(const VetoContent& info) const {
            return ToJsonList(info.veto_if_matches_found, info.string_match);
        }
        JsonValue operator()(const VariableContent& info) const { return ToJson(info.variable_name); }
    } write;
    return std::visit(write, additional_info);
}

AdditionalInfo ReadAdditionalInfo(ContentType content_type, const JsonValue& stored) {
    switch (content_type) {
        case CONTENT_TYPE_MAPPINGS:
            return TagContent{FromJson<std::optional<std::string>>(stored).value_or("")};
        case CONTENT_TYPE_URLS:
            return URLContent{FromJson<URLType>(At(stored, 0)), FromJson<int64_t>(At(stored, 1))};
        case CONTENT_TYPE_HASH:
            return HashContent{FromJson<std::string>(stored)};
        case CONTENT_TYPE_TIMESTAMP:
            return TimestampContent{FromJson<int>(stored)};
        case CONTENT_TYPE_TITLE:
            return TitleContent{FromJson<int64_t>(stored)};
        case CONTENT_TYPE_VETO:
            return VetoContent{FromJson<bool>(At(stored, 0)), FromJson<StringMatch>(At(stored, 1))};
        case CONTENT_TYPE_VARIABLE:
            return VariableContent{FromJson<std::string>(stored)};
        default:
            throw SerialisationException("A content parser is for an unknown kind of content!");
    }
}

}  // namespace

ContentParser::ContentParser(std::string name, AdditionalInfo additional_info, ParseFormulaPtr formula,
                             ContentParserSortType sort_type, bool sort_asc)
    : content_(std::make_shared<ParsableContent>(ParsableContent{std::move(name), std::move(additional_info)})),
      formula_(std::move(formula)),
      sort_type_(sort_type),
      sort_asc_(sort_asc) {}

ParseResults ContentParser::Parse(const ParsingContext& context, const std::string& text) const {
    std::vector<ParsedValue> values;
    try {
        values = formula_->Parse(context, text);
    } catch (const NotJSONException& error) {
        throw NotJSONException(fmt::format("Content Parser {}: {}", GetName(), error.what()));
    } catch (const ParseException& error) {
        throw ParseException(fmt::format("Content Parser {}: {}", GetName(), error.what()));
    }
    const bool wants_bytes = GetContentType() == CONTENT_TYPE_HASH;
    std::erase_if(values,
                  [&](const ParsedValue& value) { return std::holds_alternative<Bytes>(value) != wants_bytes; });

    if (const auto* veto = std::get_if<VetoContent>(&content_->additional_info)) {
        const bool found = std::ranges::any_of(
            values, [&](const ParsedValue& value) { return veto->string_match.Matches(std::get<std::string>(value)); });
        if (found == veto->veto_if_matches_found) throw VetoException(GetName());
        return {};
    }

    Sort(values);
    const std::string* url = GetContentType() == CONTENT_TYPE_URLS ? context.Find("url") : nullptr;
    const std::string* folder_url = context.Find("folder_url");
    ParseResults results;
    results.reserve(values.size());
    for (ParsedValue& value : values) {
        if (url) value = ResolveLink(*url, folder_url ? *folder_url : *url, std::get<std::string>(value));
        results.push_back({content_, std::move(value)});
    }
    return results;
}

void ContentParser::Sort(std::vector<ParsedValue>& values) const {
    if (sort_type_ == CONTENT_PARSER_SORT_TYPE_NONE) return;
    if (sort_type_ == CONTENT_PARSER_SORT_TYPE_HUMAN_SORT && GetContentType() != CONTENT_TYPE_HASH) {
        std::vector<std::string> texts;
        for (ParsedValue& value : values) texts.push_back(std::get<std::string>(std::move(value)));
        HumanTextSort(texts);
        std::ranges::move(texts, values.begin());
    } else {
        StableSort(values);
    }
    if (!sort_asc_) std::ranges::reverse(values);
}

std::string ContentParser::ParsePretty(const ParsingContext& context, const std::string& text) const {
    std::vector<std::string> lines;
    try {
        for (const ParseResult& result : Parse(context, text))
            lines.push_back(ConvertParseResultToPrettyString(result));
    } catch (const VetoException& veto) {
        lines = {fmt::format("veto: {}", veto.what())};
    }
    lines.insert(lines.begin(), fmt::format("*** {} RESULTS BEGIN ***", ToHumanInt(std::ssize(lines))));
    lines.emplace_back("*** RESULTS END ***");
    return JoinTexts(lines, "\n");
}

void ContentParser::SetName(std::string name) {
    content_ = std::make_shared<ParsableContent>(ParsableContent{std::move(name), content_->additional_info});
}

std::array<std::string, 3> ContentParser::ToPrettyStrings() const {
    return {GetName(), "content", ConvertParsableContentToPrettyString(GetParsableContent(), true)};
}

JsonValue ContentParser::GetSerialisableInfo() const {
    return ToJsonList(GetName(), GetContentType(), formula_, sort_type_, sort_asc_,
                      WriteAdditionalInfo(content_->additional_info));
}

void ContentParser::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    std::string name;
    ContentType content_type{};
    JsonValue additional_info;
    ReadJsonList(info, name, content_type, formula_, sort_type_, sort_asc_, additional_info);
    content_ = std::make_shared<ParsableContent>(
        ParsableContent{std::move(name), ReadAdditionalInfo(content_type, additional_info)});
}

std::pair<int, JsonValue> ContentParser::UpdateSerialisableInfo(int version, JsonValue old_info) {
    if (version < 1) return Serialisable::UpdateSerialisableInfo(version, std::move(old_info));
    auto [name, content_type, formula, extra] =
        FromJson<std::tuple<std::string, ContentType, JsonValue, JsonValue>>(old_info);
    if (version == 3) {
        return {4, ToJsonList(name, content_type, formula, CONTENT_PARSER_SORT_TYPE_NONE, false, extra)};
    }

    if (version == 1 && content_type == CONTENT_TYPE_VETO) {
        const auto [veto_if_found, match_if_present, search_text] =
            FromJson<std::tuple<bool, bool, std::string>>(extra);
        extra = ToJsonList(veto_if_found,
                           match_if_present ? StringMatch::Pattern(search_text, search_text) : StringMatch());
    } else if (version == 2 && content_type == CONTENT_TYPE_URLS) {
        const auto [old_type, priority] = FromJson<std::pair<URLType, int64_t>>(extra);
        URLType url_type = URL_TYPE_NEXT;
        if (old_type == URL_TYPE_FILE) url_type = URL_TYPE_DESIRED;
        if (old_type == URL_TYPE_POST) url_type = URL_TYPE_SOURCE;
        extra = ToJsonList(url_type, priority);
    }
    return {version + 1, ToJsonList(name, content_type, formula, extra)};
}

}  // namespace tarvel::client
