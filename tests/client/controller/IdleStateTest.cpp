#include <gtest/gtest.h>

#include "client/controller/IdleState.h"
#include "client/core/Topics.h"
#include "foundation/base/Globals.h"
#include "foundation/runtime/RuntimeTopics.h"
#include "foundation/runtime/threads/Publisher.h"
#include "tests/support/TestClock.h"

namespace tarvel::client {
namespace {

class Idleness : public testing::Test {
protected:
    Idleness() {
        publisher_.sub(topic::wake_daemons, std::weak_ptr(owner_), [this] { ++wake_ups_; });
        publisher_.sub(topic::set_status_bar_dirty, std::weak_ptr(owner_), [this] { ++status_changes_; });
    }

    void SetOptions(const std::function<void(LegacyOptions&)>& change) {
        auto options = std::make_shared<LegacyOptions>();
        change(*options);
        options_.Store(options);
    }

    test::TestClock clock_;
    Publisher publisher_;
    const std::shared_ptr<int> owner_ = std::make_shared<int>();
    int wake_ups_ = 0;
    int status_changes_ = 0;
    LegacyOptionsSnapshot options_{std::make_shared<LegacyOptions>()};
    double last_user_action_ = GetUptime();
    IdleState idle_{publisher_, options_, [this] { return last_user_action_; }};
};

TEST_F(Idleness, ComesWithTimeAndEndsWithTheMouse) {
    idle_.CheckMouseIdle({1, 1});
    clock_.Advance(1700);
    EXPECT_FALSE(idle_.CurrentlyIdle());
    clock_.Advance(200);
    EXPECT_TRUE(idle_.CurrentlyIdle());
    EXPECT_TRUE(idle_.CurrentlyIdle());
    publisher_.Process();
    EXPECT_EQ(wake_ups_, 1);

    EXPECT_FALSE(idle_.CurrentlyVeryIdle());
    clock_.Advance(3700);
    EXPECT_TRUE(idle_.CurrentlyVeryIdle());

    idle_.CheckMouseIdle({1, 1});
    EXPECT_TRUE(idle_.CurrentlyIdle());
    idle_.CheckMouseIdle({1, 2});
    idle_.CheckMouseIdle({1, 3});
    EXPECT_FALSE(idle_.CurrentlyIdle());
    EXPECT_FALSE(idle_.CurrentlyVeryIdle());
    publisher_.Process();
    EXPECT_EQ(status_changes_, 1);
    clock_.Advance(700);
    EXPECT_TRUE(idle_.CurrentlyIdle());
}

TEST_F(Idleness, FollowsTheOptions) {
    SetOptions([](auto& options) { options.idle_period = options.idle_mouse_period = std::nullopt; });
    clock_.Advance(100);
    EXPECT_FALSE(idle_.CurrentlyIdle());  // just started
    clock_.Advance(30);
    EXPECT_TRUE(idle_.CurrentlyIdle());

    SetOptions([](auto& options) { options.idle_normal = false; });
    clock_.Advance(100000);
    EXPECT_FALSE(idle_.CurrentlyIdle());
    TG::force_idle_mode = true;
    EXPECT_TRUE(idle_.CurrentlyIdle());
    EXPECT_TRUE(idle_.CurrentlyVeryIdle());
    TG::force_idle_mode = false;

    SetOptions([](auto& options) { options.idle_cpu_max = -1; });
    EXPECT_TRUE(idle_.SystemBusy());
    SetOptions([](auto& options) { options.idle_cpu_max = 101; });
    EXPECT_TRUE(idle_.SystemBusy());  // until it looks again
    clock_.Advance(70);
    EXPECT_FALSE(idle_.SystemBusy());
    SetOptions([](auto& options) { options.idle_cpu_max = std::nullopt; });
    EXPECT_FALSE(idle_.SystemBusy());
}

}  // namespace
}  // namespace tarvel::client
