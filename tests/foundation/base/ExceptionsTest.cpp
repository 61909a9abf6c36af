#include <filesystem>

#include <gtest/gtest.h>

#include "foundation/base/Exceptions.h"

namespace tarvel {
namespace {

TEST(Exceptions, SayWhatWhereAndOfWhichKind) {
    DBException error("a summary", "the trace");
    EXPECT_STREQ(error.what(), "a summary\nthe trace");

    // Another thread may throw it again, with another text; its kind and place stay.
    try {
        std::rethrow_exception(error.WithText("said to the user"));
    } catch (const DBException& e) {
        EXPECT_STREQ(e.what(), "said to the user");
        EXPECT_EQ(e.GetWhere().line(), error.GetWhere().line());
        ErrorDescription description = DescribeError();
        EXPECT_EQ(description.kind, "DBException");
        EXPECT_EQ(description.trace.find("DBException: said to the user\n  thrown at tests/foundation/base/"), 0u)
            << description.trace;
    }
    EXPECT_EQ(DescribeError(std::make_exception_ptr(std::runtime_error("a"))).trace, "std::runtime_error: a");
    const std::filesystem::filesystem_error of_library("a", std::error_code());
    EXPECT_EQ(DescribeError(std::make_exception_ptr(of_library)).kind, "filesystem error");
}

TEST(Exceptions, AreCaughtByTheirFamily) {
    EXPECT_THROW(throw DecompressionBombException("a"), SizeException);
    EXPECT_THROW(throw SizeException("a"), VetoException);
    EXPECT_THROW(throw ServerBusyException("a"), NetworkInfrastructureException);
    EXPECT_FALSE((std::is_base_of_v<NetworkInfrastructureException, BandwidthException>));
    EXPECT_FALSE((std::is_base_of_v<VetoException, ShutdownException>));
}

}  // namespace
}  // namespace tarvel
