#pragma once

#include <cstddef>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "foundation/base/Exceptions.h"

namespace tarvel {

// A pattern that does not compile, or a search that would take too long. The text says why.
TARVEL_EXCEPTION(RegexException, ParseException);

// A regular expression in the Perl-like dialect that people know, with Unicode's letters, digits and cases. Patterns
// come from users and from shared files, so each search gives up after a bounded amount of work.
//
// Compiled once, it never changes: any thread may search with it, and copies share it.
class Regex {
public:
    explicit Regex(std::string_view pattern);

    // Whether it is found anywhere in the text.
    bool IsIn(std::string_view text) const;

    // One place where it is found: the whole match, then each group (empty when it took no part). Views of the text.
    using Match = std::vector<std::string_view>;
    std::vector<Match> FindAll(std::string_view text) const;  // from left to right, without overlaps

    // The text with each match replaced. "\1" and "\g<1>" in the replacement stand for groups, "\g<name>" for named
    // ones.
    std::string ReplaceAll(std::string_view text, std::string_view replacement) const;

private:
    struct Code;
    template <class Act>
    void ForEachMatch(std::string_view text, const Act& act) const;
    size_t GetGroupNumber(std::string_view name) const;

    std::string pattern_;
    std::shared_ptr<const Code> code_;
};

}  // namespace tarvel
