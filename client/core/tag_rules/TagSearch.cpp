#include "client/core/tag_rules/TagSearch.h"

#include <algorithm>
#include <cctype>
#include <iterator>

#include "client/core/tag_rules/TagSiblings.h"
#include "foundation/base/text/Tags.h"

namespace tarvel::client {

namespace {

// Texts with any run of characters between them.
class Wildcard {
public:
    explicit Wildcard(std::string_view text) {
        for (size_t star; (star = text.find('*')) != std::string_view::npos; text.remove_prefix(star + 1)) {
            pieces_.push_back(text.substr(0, star));
        }
        pieces_.push_back(text);
    }

    // Where the shortest match that begins at the start of the text ends; npos when there is none.
    size_t FindEnd(std::string_view text) const {
        size_t end = MatchAllButLast(text);
        if (end == std::string_view::npos || pieces_.size() == 1) return end;
        size_t last = text.find(pieces_.back(), end);
        return last == std::string_view::npos ? last : last + pieces_.back().size();
    }

    bool MatchesWhole(std::string_view text) const {
        size_t end = MatchAllButLast(text);
        if (end == std::string_view::npos) return false;
        if (pieces_.size() == 1) return end == text.size();
        return text.substr(end).ends_with(pieces_.back());
    }

    // Whether a match begins at the start of the text and ends at the end of a word.
    bool MatchesWords(std::string_view text) const {
        size_t end = MatchAllButLast(text);
        if (end == std::string_view::npos) return false;
        if (pieces_.size() == 1) return end == text.size() || text[end] == ' ';
        if (pieces_.back().empty()) return true;
        for (size_t at = text.find(pieces_.back(), end); at != std::string_view::npos;
             at = text.find(pieces_.back(), at + 1)) {
            size_t last = at + pieces_.back().size();
            if (last == text.size() || text[last] == ' ') return true;
        }
        return false;
    }

private:
    // Of a single piece: the end of that.
    size_t MatchAllButLast(std::string_view text) const {
        if (!text.starts_with(pieces_.front())) return std::string_view::npos;
        size_t end = pieces_.front().size();
        for (size_t i = 1; i + 1 < pieces_.size(); ++i) {
            size_t at = text.find(pieces_[i], end);
            if (at == std::string_view::npos) return at;
            end = at + pieces_[i].size();
        }
        return end;
    }

    std::vector<std::string_view> pieces_;
};

// Whether ConvertTagToSearchable leaves the tag as it is.
bool IsSearchable(std::string_view tag) {
    return tag.find_first_of(IGNORED_TAG_SEARCH_CHARACTERS) == std::string_view::npos &&
           tag.find("**") == std::string_view::npos;
}

std::string MakeSearchable(std::string_view text, bool may_have_namespace) {
    std::string searchable;
    searchable.reserve(text.size());
    for (char c : text) {
        if (c != '*' || !searchable.ends_with('*')) searchable += c;
    }
    if (IsComplexWildcard(searchable)) return searchable;
    const size_t subtag = may_have_namespace ? searchable.find(':') + 1 : 0;  // 0 without a colon, too
    auto is_ignored = [](char c) { return IGNORED_TAG_SEARCH_CHARACTERS.find(c) != std::string_view::npos; };
    if (!std::all_of(searchable.begin() + subtag, searchable.end(), is_ignored)) {
        searchable.erase(std::remove_if(searchable.begin() + subtag, searchable.end(), is_ignored), searchable.end());
    }
    return searchable;
}

}  // namespace

bool IsComplexWildcard(std::string_view text) {
    size_t star = text.find('*');
    return star != std::string_view::npos && star + 1 != text.size();
}

std::string ConvertTagToSearchable(std::string_view tag) {
    return MakeSearchable(tag, true);
}

std::string ConvertSubtagToSearchable(std::string_view subtag) {
    return MakeSearchable(subtag, false);
}

bool HasIndexedWord(std::string_view text) {
    return std::ranges::any_of(text, [](unsigned char c) { return c >= 0x80 || std::isalnum(c); });
}

SearchTexts ConvertEntryTextToSearchText(std::string_view entry_text) {
    std::string wildcard_text = ConvertTagToSearchable(CleanTag(entry_text));
    std::string subtag = SplitTag(wildcard_text).second;
    bool open = !subtag.empty() && !subtag.ends_with('*');
    return {wildcard_text, open ? wildcard_text + "*" : wildcard_text};
}

class TagSearch::Pattern {
public:
    explicit Pattern(std::string_view text)
        : to_the_letter_(IsComplexWildcard(text)),
          colon_(text.find(':')),
          start_(text.substr(0, std::min(colon_, text.size()))),
          rest_(colon_ == std::string_view::npos ? text : text.substr(colon_ + 1)) {}

    bool Matches(std::string_view tag) const {
        return to_the_letter_ || IsSearchable(tag) ? MatchesText(tag) : MatchesText(ConvertTagToSearchable(tag));
    }

private:
    bool MatchesText(std::string_view tag) const {
        if (colon_ == std::string_view::npos) {
            return MatchesAfterEach(tag, [](size_t at, char c) { return at == 0 || c == ':' || c == ' '; });
        }
        if (MatchesFromStart(tag)) return true;
        const size_t subtag = tag.find(':') + 1;
        return subtag > 0 && MatchesFromStart(tag.substr(subtag));
    }

    bool MatchesFromStart(std::string_view tag) const {
        // Somebody who types a colon may mean the end of a namespace, or just a blank somewhere.
        size_t end = start_.FindEnd(tag);
        if (end == std::string_view::npos) return false;
        return MatchesAfterEach(tag, [&](size_t at, char c) {
            return at > 0 && ((c == ' ' && at > end) || (c == ':' && start_.MatchesWhole(tag.substr(0, at - 1))));
        });
    }

    // Tries every place, with the character before it, that may be a start.
    template <class IsStart>
    bool MatchesAfterEach(std::string_view tag, const IsStart& is_start) const {
        for (size_t at = 0; at <= tag.size(); ++at) {
            if (is_start(at, at > 0 ? tag[at - 1] : '\0') && rest_.MatchesWords(tag.substr(at))) return true;
        }
        return false;
    }

    bool to_the_letter_;
    size_t colon_;
    Wildcard start_;  // up to the first colon
    Wildcard rest_;
};

TagSearch::TagSearch(ServiceKey tag_service_key, std::string search_text, const TagSiblings* siblings)
    : tag_service_key_(std::move(tag_service_key)),
      search_text_(std::move(search_text)),
      siblings_(siblings),
      pattern_(std::make_unique<Pattern>(search_text_)) {}

TagSearch::~TagSearch() = default;

bool TagSearch::Finds(std::string_view tag) const {
    if (pattern_->Matches(tag)) return true;
    return siblings_ && std::ranges::any_of(siblings_->GetAllSiblings(tag_service_key_, tag),
                                            [this](const std::string& name) { return pattern_->Matches(name); });
}

std::vector<std::string> FilterTagsBySearchText(const ServiceKey& tag_service_key, std::string_view search_text,
                                                const std::vector<std::string>& tags, const TagSiblings* siblings) {
    const TagSearch search(tag_service_key, std::string(search_text), siblings);
    std::vector<std::string> found;
    std::ranges::copy_if(tags, std::back_inserter(found), [&](const std::string& tag) { return search.Finds(tag); });
    return found;
}

}  // namespace tarvel::client
