#include "foundation/base/text/Regex.h"

#include <charconv>

#include <fmt/format.h>

#define PCRE2_CODE_UNIT_WIDTH 8
#include <pcre2.h>

namespace tarvel {

namespace {

// A pathological pattern gives up after a fraction of a second.
constexpr uint32_t MATCH_LIMIT = 5'000'000;
constexpr uint32_t HEAP_LIMIT = 100'000;  // kibibytes
constexpr size_t MAX_REPLACED_SIZE = size_t{256} << 20;

struct Free {
    void operator()(pcre2_match_data* data) const { pcre2_match_data_free(data); }
    void operator()(pcre2_match_context* context) const { pcre2_match_context_free(context); }
    void operator()(pcre2_compile_context* context) const { pcre2_compile_context_free(context); }
};

std::string GetErrorText(int error) {
    PCRE2_UCHAR buffer[256];
    pcre2_get_error_message(error, buffer, sizeof buffer);
    return reinterpret_cast<const char*>(buffer);
}

PCRE2_SPTR Units(std::string_view text) {
    return reinterpret_cast<PCRE2_SPTR>(text.empty() ? "" : text.data());
}

bool IsDigit(char c) {
    return c >= '0' && c <= '9';
}

// The first byte of the next character.
size_t NextCharacter(std::string_view text, size_t at) {
    ++at;
    while (at < text.size() && (static_cast<unsigned char>(text[at]) & 0xC0) == 0x80) ++at;
    return at;
}

}  // namespace

struct Regex::Code {
    explicit Code(pcre2_code* compiled) : code(compiled), context(pcre2_match_context_create(nullptr)) {
        pcre2_set_match_limit(context.get(), MATCH_LIMIT);
        pcre2_set_heap_limit(context.get(), HEAP_LIMIT);
        pcre2_jit_compile(code, PCRE2_JIT_COMPLETE);  // where it cannot, matching goes on without
    }
    ~Code() { pcre2_code_free(code); }
    Code(const Code&) = delete;
    Code& operator=(const Code&) = delete;

    // Whether there is a match at or after the start.
    bool Search(std::string_view text, size_t start, uint32_t options, pcre2_match_data* match) const {
        int result = pcre2_match(code, Units(text), text.size(), start, options, match, context.get());
        if (result == PCRE2_ERROR_JIT_STACKLIMIT) {
            result = pcre2_match(code, Units(text), text.size(), start, options | PCRE2_NO_JIT, match, context.get());
        }
        if (result == PCRE2_ERROR_NOMATCH) return false;
        if (result < 0) throw RegexException("The regular expression gave up: " + GetErrorText(result));
        return true;
    }

    pcre2_code* code;
    std::unique_ptr<pcre2_match_context, Free> context;
};

Regex::Regex(std::string_view pattern) : pattern_(pattern) {
    int error = 0;
    PCRE2_SIZE position = 0;
    // Texts from the web may hold broken UTF-8: that never matches, but is no error.
    constexpr uint32_t options = PCRE2_UTF | PCRE2_UCP | PCRE2_MATCH_INVALID_UTF | PCRE2_ALT_BSUX;
    std::unique_ptr<pcre2_compile_context, Free> context(pcre2_compile_context_create(nullptr));
    pcre2_set_parens_nest_limit(context.get(), 100);
    pcre2_code* code = pcre2_compile(Units(pattern), pattern.size(), options, &error, &position, context.get());
    if (!code) throw RegexException(fmt::format("{} at position {}", GetErrorText(error), position));
    code_ = std::make_shared<const Code>(code);
}

bool Regex::IsIn(std::string_view text) const {
    std::unique_ptr<pcre2_match_data, Free> match(pcre2_match_data_create(1, nullptr));
    return code_->Search(text, 0, 0, match.get());
}

template <class Act>
void Regex::ForEachMatch(std::string_view text, const Act& act) const {
    std::unique_ptr<pcre2_match_data, Free> found(pcre2_match_data_create_from_pattern(code_->code, nullptr));
    const PCRE2_SIZE* ends = pcre2_get_ovector_pointer(found.get());
    uint32_t num_groups = pcre2_get_ovector_count(found.get());
    uint32_t options = 0;
    for (size_t start = 0; start <= text.size();) {
        if (!code_->Search(text, start, options, found.get())) {
            if (options == 0) return;
            // Nothing but the empty match is here.
            start = NextCharacter(text, start);
            options = 0;
            continue;
        }
        if (ends[0] > ends[1] || ends[1] < start) {
            throw RegexException("The regular expression moves its match backwards!");  // by \K in a look-around
        }
        Match match(num_groups);
        for (uint32_t i = 0; i < num_groups; ++i) {
            if (ends[2 * i] != PCRE2_UNSET) match[i] = text.substr(ends[2 * i], ends[2 * i + 1] - ends[2 * i]);
        }
        act(match, ends[0]);
        start = ends[1];
        // After an empty match, look for a longer one at the same place first.
        options = ends[0] == ends[1] ? PCRE2_NOTEMPTY_ATSTART | PCRE2_ANCHORED : 0;
    }
}

std::vector<Regex::Match> Regex::FindAll(std::string_view text) const {
    std::vector<Match> matches;
    ForEachMatch(text, [&matches](Match& match, size_t) { matches.push_back(std::move(match)); });
    return matches;
}

size_t Regex::GetGroupNumber(std::string_view name) const {
    uint32_t num_groups = 0;
    pcre2_pattern_info(code_->code, PCRE2_INFO_CAPTURECOUNT, &num_groups);
    int64_t number = -1;
    auto [end, error] = std::from_chars(name.data(), name.data() + name.size(), number);
    if (name.empty() || error != std::errc() || end != name.data() + name.size()) {
        number = pcre2_substring_number_from_name(code_->code, Units(std::string(name)));
    }
    if (number < 0 || number > num_groups) {
        throw RegexException(fmt::format("The replacement names the group \"{}\", which is not there!", name));
    }
    return static_cast<size_t>(number);
}

std::string Regex::ReplaceAll(std::string_view text, std::string_view replacement) const {
    // Literal text, each followed by a group; the last by none.
    std::vector<std::pair<std::string, size_t>> pieces(1);
    for (size_t i = 0; i < replacement.size(); ++i) {
        std::string& literal = pieces.back().first;
        if (replacement[i] != '\\' || i + 1 == replacement.size()) {
            literal += replacement[i];
            continue;
        }
        char escaped = replacement[++i];
        size_t closing = replacement.find('>', i);
        if (escaped == 'g' && replacement.substr(i + 1).starts_with('<') && closing != std::string_view::npos) {
            pieces.back().second = GetGroupNumber(replacement.substr(i + 2, closing - i - 2));
            pieces.emplace_back();
            i = closing;
        } else if (IsDigit(escaped)) {
            size_t length = i + 1 < replacement.size() && IsDigit(replacement[i + 1]) ? 2 : 1;
            pieces.back().second = GetGroupNumber(replacement.substr(i, length));
            pieces.emplace_back();
            i += length - 1;
        } else if (escaped == '\\') {
            literal += '\\';
        } else if (escaped == 'n' || escaped == 't') {
            literal += escaped == 'n' ? '\n' : '\t';
        } else {
            literal.append(1, '\\') += escaped;
        }
    }

    std::string result;
    size_t copied = 0;
    ForEachMatch(text, [&](const Match& match, size_t start) {
        result += text.substr(copied, start - copied);
        for (size_t i = 0; i < pieces.size(); ++i) {
            result += pieces[i].first;
            if (i + 1 < pieces.size()) result += match[pieces[i].second];
            if (result.size() > MAX_REPLACED_SIZE) throw RegexException("The replacement makes the text too long!");
        }
        copied = start + match[0].size();
    });
    return result += text.substr(copied);
}

}  // namespace tarvel
