#include <cmath>

#include <gtest/gtest.h>

#include "client/gui/widgets/lists/ListCell.h"

namespace tarvel::client {
namespace {

TEST(SortValueTest, AllKindsShareOneOrder) {
    using Texts = std::vector<std::string>;
    const std::vector<SortValue> ascending = {
        std::nullopt,
        -1e12,
        -1,
        0,
        0.5,
        true,
        int64_t{1} << 40,
        "",
        "9",
        "10",
        "a",
        "A 9",
        "a 10",
        "b",
        Texts{},
        std::pair(std::optional<int>(), 5),
        std::pair(1, 9),
        std::pair(1, 10),
        std::pair(2, "a"),
        Texts{"a"},
        Texts{"a", "z"},
        Texts{"a1"},
    };
    for (size_t i = 1; i < ascending.size(); ++i) EXPECT_LT(ascending[i - 1], ascending[i]) << i;

    EXPECT_EQ(SortValue(-0.0), SortValue(0));
    EXPECT_EQ(SortValue(std::nan("")), SortValue());
}

}  // namespace
}  // namespace tarvel::client
