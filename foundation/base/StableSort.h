#pragma once

#include <algorithm>
#include <functional>
#include <iterator>
#include <vector>

namespace tarvel {

// Sorts so that equal items keep their order. (std::stable_sort does not compile without warnings: GCC 12's library
// builds it on a deprecated function.)
template <class Item, class Less = std::less<>>
void StableSort(std::vector<Item>& items, const Less& less = {}) {
    if (std::is_sorted(items.begin(), items.end(), less)) return;
    std::vector<Item> merged;
    merged.reserve(items.size());
    auto at = [&items](size_t index) {
        return std::make_move_iterator(items.begin() + static_cast<std::ptrdiff_t>(std::min(index, items.size())));
    };
    for (size_t width = 1; width < items.size(); width *= 2) {
        for (size_t i = 0; i < items.size(); i += 2 * width) {
            std::merge(at(i), at(i + width), at(i + width), at(i + 2 * width), std::back_inserter(merged), less);
        }
        items.swap(merged);
        merged.clear();
    }
}

}  // namespace tarvel
