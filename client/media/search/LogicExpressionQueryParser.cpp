#include "client/media/search/LogicExpressionQueryParser.h"

#include <algorithm>
#include <memory>
#include <optional>

#include "foundation/base/text/Tags.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

// Far beyond what anybody types; an expression that somebody crafted must not hang the window.
constexpr int MAX_DEPTH = 200;
constexpr size_t MAX_TERMS = 100'000;

using Clause = std::set<std::string>;
using Clauses = std::vector<Clause>;

enum class Op { TAG, NOT, AND, OR, NOR, NAND, XOR, IMPLIES, IFF, OPEN, CLOSE };

struct Token {
    Op op;
    std::string tag = {};
};

int GetPrecedence(Op op) {
    switch (op) {
        case Op::NOT:
            return 10;
        case Op::AND:
            return 9;
        case Op::OR:
            return 8;
        case Op::NOR:
        case Op::NAND:
            return 7;
        case Op::XOR:
            return 6;
        case Op::IMPLIES:
            return 5;
        default:
            return 4;
    }
}

// ---- tokens

struct Spelling {
    std::string_view text;
    Op op;
};
constexpr Spelling SIGNS[] = {{"&&", Op::AND},  {"||", Op::OR},  {"=>", Op::IMPLIES},
                              {"<=>", Op::IFF}, {"(", Op::OPEN}, {")", Op::CLOSE}};
constexpr Spelling BINARY_WORDS[] = {{"and", Op::AND}, {"or", Op::OR},     {"implies", Op::IMPLIES}, {"xor", Op::XOR},
                                     {"nor", Op::NOR}, {"nand", Op::NAND}, {"xnor", Op::IFF},        {"iff", Op::IFF}};
constexpr Spelling PREFIXES[] = {{"!", Op::NOT}, {"-", Op::NOT}};
constexpr Spelling NOT_WORD[] = {{"not", Op::NOT}};

// The size in bytes of the white space character that the text begins with (it may be a wide one, from a Japanese
// keyboard), or 0.
size_t GetBlankSize(std::string_view text) {
    std::string_view first = CutToCodePoints(text, 1);
    return Trim(first).empty() ? first.size() : 0;
}

// Both return the operator that the text begins with, or null. A word counts only if it ends there: "orange" does not
// begin with "or".
template <size_t N>
const Spelling* FindSign(const Spelling (&spellings)[N], std::string_view text) {
    auto found = std::find_if(std::begin(spellings), std::end(spellings),
                              [text](const Spelling& spelling) { return text.starts_with(spelling.text); });
    return found == std::end(spellings) ? nullptr : found;
}
template <size_t N>
const Spelling* FindWord(const Spelling (&spellings)[N], std::string_view text) {
    for (const Spelling& spelling : spellings) {
        if (!text.starts_with(spelling.text)) continue;
        std::string_view rest = text.substr(spelling.text.size());
        if (rest.empty() || GetBlankSize(rest) > 0 || rest.front() == '(') return &spelling;
    }
    return nullptr;
}

bool TagEnds(std::string_view text) {
    size_t blank_size = GetBlankSize(text);
    return FindSign(SIGNS, text) || (blank_size > 0 && FindWord(BINARY_WORDS, text.substr(blank_size)));
}

std::string TakeTag(std::string_view& text, bool escaped) {
    std::string tag;
    while (!text.empty() && (escaped || !TagEnds(text))) {
        if (!escaped && text.front() == '\\' && text.size() > 1) text.remove_prefix(1);
        tag += text.front();
        text.remove_prefix(1);
        escaped = false;
    }
    tag = std::string(Trim(tag));
    if (tag.empty()) throw LogicExpressionException("Syntax error: empty search term");
    return tag;
}

std::optional<Token> TakeToken(std::string_view& text) {
    text = Trim(text);
    if (text.empty()) return std::nullopt;
    if (text.front() == '\\' && text.size() > 1) {
        text.remove_prefix(1);
        return Token{Op::TAG, TakeTag(text, true)};
    }
    const Spelling* op = FindSign(PREFIXES, text);
    if (!op) op = FindSign(SIGNS, text);
    if (!op) op = FindWord(NOT_WORD, text);
    if (!op) op = FindWord(BINARY_WORDS, text);
    if (!op) return Token{Op::TAG, TakeTag(text, false)};
    text.remove_prefix(op->text.size());
    return Token{op->op};
}

// Returns the tokens in postfix order. Throws for mismatched parentheses and misplaced negations.
std::vector<Token> GetPostfix(std::string_view text) {
    std::vector<Token> output;
    std::vector<Op> operators;
    auto move_operator = [&] {
        output.push_back({operators.back()});
        operators.pop_back();
    };
    bool after_value = false;
    while (std::optional<Token> token = TakeToken(text)) {
        if (token->op == Op::TAG) {
            output.push_back(std::move(*token));
            after_value = true;
        } else if (token->op == Op::OPEN) {
            operators.push_back(Op::OPEN);
            after_value = false;
        } else if (token->op == Op::CLOSE) {
            while (!operators.empty() && operators.back() != Op::OPEN) move_operator();
            if (operators.empty()) throw LogicExpressionException("Syntax error: mismatched parentheses");
            operators.pop_back();
            after_value = true;
        } else {
            if (token->op == Op::NOT && after_value) throw LogicExpressionException("Syntax error: invalid negation");
            int precedence = GetPrecedence(token->op);
            while (!operators.empty() && operators.back() != Op::OPEN) {
                int top = GetPrecedence(operators.back());
                if (top < precedence || (top == precedence && operators.back() == Op::NOT)) break;
                move_operator();
            }
            operators.push_back(token->op);
            after_value = false;
        }
    }
    while (!operators.empty()) {
        if (operators.back() == Op::OPEN) throw LogicExpressionException("Syntax error: mismatched parentheses");
        move_operator();
    }
    if (output.empty()) throw LogicExpressionException("Empty input!");
    return output;
}

// ---- the tree

struct Node {
    Op op;
    std::string tag = {};
    std::vector<std::shared_ptr<const Node>> children = {};
    int depth = 0;
};
using NodePtr = std::shared_ptr<const Node>;

NodePtr MakeNode(Op op, std::vector<NodePtr> children) {
    // A chain such as "a or b or c" becomes one node, so that long chains do not count as deep nesting.
    if ((op == Op::AND || op == Op::OR) && children.front()->op == op && children.front().use_count() == 1) {
        auto chain = std::const_pointer_cast<Node>(children.front());
        chain->depth = std::max(chain->depth, children.back()->depth + 1);
        chain->children.push_back(std::move(children.back()));
        return chain;
    }
    int depth = 0;
    for (const NodePtr& child : children) depth = std::max(depth, child->depth + 1);
    if (depth > MAX_DEPTH) throw LogicExpressionException("The expression is nested too deeply!");
    return std::make_shared<Node>(Node{op, {}, std::move(children), depth});
}

NodePtr BuildTree(std::vector<Token> postfix) {
    std::vector<NodePtr> stack;
    for (Token& token : postfix) {
        if (token.op == Op::TAG) {
            stack.push_back(std::make_shared<Node>(Node{Op::TAG, std::move(token.tag)}));
            continue;
        }
        std::ptrdiff_t num_arguments = token.op == Op::NOT ? 1 : 2;
        if (std::ssize(stack) < num_arguments) {
            throw LogicExpressionException("Syntax error: wrong number of arguments");
        }
        std::vector<NodePtr> children(std::make_move_iterator(stack.end() - num_arguments),
                                      std::make_move_iterator(stack.end()));
        stack.resize(stack.size() - children.size());
        stack.push_back(MakeNode(token.op, std::move(children)));
    }
    if (stack.size() != 1) throw LogicExpressionException("Parser error: unused values left in stack");
    return stack.front();
}

// ---- clauses

[[noreturn]] void ThrowTooLarge() {
    throw LogicExpressionException("The expression has too many combinations!");
}

Clauses And(Clauses a, const Clauses& b) {
    if (a.size() + b.size() > MAX_TERMS) ThrowTooLarge();
    a.insert(a.end(), b.begin(), b.end());
    return a;
}

Clauses Or(Clauses a, const Clauses& b) {
    if (b.size() == 1) {  // long lists of tags are common
        size_t num_terms = 0;
        for (Clause& clause : a) {
            clause.insert(b.front().begin(), b.front().end());
            num_terms += clause.size();
        }
        if (a.size() > 1 && num_terms > MAX_TERMS) ThrowTooLarge();
        return a;
    }
    Clauses result;
    size_t num_terms = 0;
    for (const Clause& clause : a) {
        for (const Clause& other : b) {
            Clause& both = result.emplace_back(clause);
            both.insert(other.begin(), other.end());
            num_terms += both.size();
            if (num_terms > MAX_TERMS) ThrowTooLarge();
        }
    }
    return result;
}

// Converts an expression, or its negation, to conjunctive normal form.
Clauses GetClauses(const Node& node, bool negated) {
    auto child = [&node](size_t index, bool negate) { return GetClauses(*node.children[index], negate); };
    switch (node.op) {
        case Op::TAG:
            return {{negated ? "-" + node.tag : node.tag}};
        case Op::NOT:
            return child(0, !negated);
        case Op::NOR:
            return negated ? Or(child(0, false), child(1, false)) : And(child(0, true), child(1, true));
        case Op::NAND:
            return negated ? And(child(0, false), child(1, false)) : Or(child(0, true), child(1, true));
        case Op::IMPLIES:
            return negated ? And(child(0, false), child(1, true)) : Or(child(0, true), child(1, false));
        case Op::XOR:
        case Op::IFF: {
            // Exactly one: at least one, and not both. Either: none without the other.
            bool exactly_one = (node.op == Op::XOR) != negated;
            return And(Or(child(0, false), child(1, !exactly_one)), Or(child(0, true), child(1, exactly_one)));
        }
        default: {
            bool all = (node.op == Op::AND) != negated;
            Clauses result = child(0, negated);
            for (size_t i = 1; i < node.children.size(); ++i) {
                result = all ? And(std::move(result), child(i, negated)) : Or(std::move(result), child(i, negated));
            }
            return result;
        }
    }
}

bool IsAlwaysTrue(const Clause& clause) {
    return std::any_of(clause.begin(), clause.end(),
                       [&](const std::string& term) { return clause.contains("-" + term); });
}

// Drops duplicates and clauses that are always true. If nothing else is left, one of those stays.
Clauses Simplify(Clauses clauses) {
    std::optional<Clause> always_true;
    std::set<Clause> seen;
    Clauses kept;
    for (auto clause = clauses.rbegin(); clause != clauses.rend(); ++clause) {
        if (IsAlwaysTrue(*clause)) {
            if (!always_true) always_true = *clause;
        } else if (seen.insert(*clause).second) {
            kept.push_back(*clause);
        }
    }
    std::reverse(kept.begin(), kept.end());
    if (kept.empty() && always_true) kept.push_back(std::move(*always_true));
    return kept;
}

Predicate GetPredicate(std::string_view term) {
    bool inclusive = !term.starts_with('-');
    std::string tag = CleanTag(term);
    if (tag.empty()) throw LogicExpressionException("Syntax error: empty search term");
    if (tag.find('*') == std::string::npos) return Predicate(PREDICATE_TYPE_TAG, tag, inclusive);
    auto [tag_namespace, subtag] = SplitTag(tag);
    if (subtag == "*" && !tag_namespace.empty() && tag_namespace.find('*') == std::string::npos) {
        return Predicate(PREDICATE_TYPE_NAMESPACE, tag_namespace, inclusive);
    }
    return Predicate(PREDICATE_TYPE_WILDCARD, tag, inclusive);
}

}  // namespace

std::vector<std::set<std::string>> parse_logic_expression_query(std::string_view text) {
    return Simplify(GetClauses(*BuildTree(GetPostfix(ToLower(text))), false));
}

Predicates GetPredicatesFromLogicExpression(std::string_view text) {
    Predicates predicates;
    for (const Clause& clause : parse_logic_expression_query(text)) {
        Predicates terms;
        for (const std::string& term : clause) terms.push_back(GetPredicate(term));
        predicates.push_back(terms.size() == 1 ? terms.front() : Predicate::Or(std::move(terms)));
    }
    return predicates;
}

}  // namespace tarvel::client
