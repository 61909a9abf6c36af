#pragma once

#include <array>
#include <string_view>

namespace tarvel::client {

inline constexpr int STRETCH = -1;  // the width of the column that takes the remaining space

struct ListColumn {
    std::string_view title = {};
    int width = 0;         // in characters, or STRETCH; 0 marks an unused entry
    int narrow_width = 0;  // in a list without room for all columns; 0 for what its title and its first rows need
};

// The shape of a report list. Its strings need only live until the list is constructed.
struct ListLayout {
    std::string_view name;
    int rows;           // the height
    int stretch_width;  // the initial width of the stretching column, in characters
    std::array<ListColumn, 12> columns;
    bool single_selection = false;
};

}  // namespace tarvel::client
