#include <gtest/gtest.h>

#include "foundation/base/model/Keys.h"

using namespace tarvel;

TEST(Keys, PerceptualHashesDifferInBits) {
    EXPECT_EQ(Get64BitHammingDistance(Bytes::FromHex("0000000000000001"), Bytes::FromHex("8000000000000003")), 2);
    EXPECT_ANY_THROW(Get64BitHammingDistance(Bytes::FromHex("00"), Bytes::FromHex("0000000000000000")));
    EXPECT_EQ(GenerateKey().size(), 32);
    EXPECT_NE(GenerateKey(), GenerateKey());
}
