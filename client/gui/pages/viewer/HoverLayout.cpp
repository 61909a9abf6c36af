#include "client/gui/pages/viewer/HoverLayout.h"

#include <algorithm>

namespace tarvel::client {

// Usually the tags take the left fifth of the canvas and the others the right fifth, and the buttons lie between them.
HoverLayout::HoverLayout(wxSize canvas, const HoverContents& contents) {
    const int side = canvas.x / 5;
    int right = canvas.x - side;  // of the room between the sides
    int limit = canvas.x;         // what the buttons may take if that is not enough

    if (contents.decisions.x > 0) {
        decisions.SetSize({std::clamp(contents.decisions.x, side, canvas.x), contents.decisions.y});
        decisions.x = canvas.x - decisions.width;
        const int room_above = canvas.y - decisions.height;
        if (room_above >= contents.top_in_two_rows.y) {
            decisions.y = std::min(std::max(canvas.y * 3 / 10, contents.top_in_two_rows.y), room_above);
        } else {
            limit = decisions.x;
            right = std::min(right, limit);
        }
    }

    top_has_two_rows = contents.top.x > right - side;
    const wxSize needed = top_has_two_rows ? contents.top_in_two_rows : contents.top;
    if (needed.x <= limit) {
        top = {0, 0, std::max(right - side, needed.x), needed.y};
        top.x = std::clamp((side + right - top.width) / 2, 0, limit - top.width);
    }

    // The sides begin below the buttons where these need some of their room.
    const int tags_y = !top.IsEmpty() && top.x < side ? top.height : 0;
    tags = {0, tags_y, contents.decisions.x > 0 ? std::min(side, decisions.x) : side, std::max(canvas.y - tags_y, 0)};

    const int ratings_width = std::clamp(contents.ratings.x, side, canvas.x - side);
    const int ratings_x = canvas.x - ratings_width;
    const int ratings_y = top.x + top.width > ratings_x ? top.height : 0;
    const int ratings_end = contents.decisions.x > 0 ? decisions.y : canvas.y;
    ratings = {ratings_x, ratings_y, ratings_width,
               std::clamp(contents.ratings.y, 0, std::max(ratings_end - ratings_y, 0))};
}

}  // namespace tarvel::client
