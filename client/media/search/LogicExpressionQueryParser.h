#pragma once

#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "client/media/search/Predicate.h"
#include "foundation/base/Exceptions.h"

namespace tarvel::client {

// What is wrong with an expression, as a text for the user.
TARVEL_EXCEPTION(LogicExpressionException, ParseException);

// Turns a typed expression such as "(a and b) or not c" into clauses that must all hold. Of each clause at least one
// term must: a tag, or "-" and a tag that the file must not have.
//
// From the tightest: not (!, -), and (&&), or (||), nor and nand, xor, implies (=>), iff (<=>, xnor). A backslash
// before a character makes it part of a tag.
std::vector<std::set<std::string>> parse_logic_expression_query(std::string_view text);

// The same as terms for a search.
Predicates GetPredicatesFromLogicExpression(std::string_view text);

}  // namespace tarvel::client
