#include "client/core/options/ClientOptions.h"
#include "client/downloader/domains/NetworkBandwidthManager.h"
#include "tests/client/downloader/domains/Registered.h"
#include "tests/support/TestClock.h"

namespace tarvel::client {
namespace {

class BandwidthManager : public Registered {
protected:
    static BandwidthRules Allow(int64_t requests) { return BandwidthRules({{BANDWIDTH_TYPE_REQUESTS, 60, requests}}); }
    int64_t CountRequests(const NetworkBandwidthManager& manager, const NetworkContext& context) {
        return manager.GetTracker(context)->GetUsage(BANDWIDTH_TYPE_REQUESTS, 60);
    }

    test::TestClock clock_;
    NetworkBandwidthManager manager_;
    const NetworkContext any_site_{NETWORK_CONTEXT_DOMAIN};
    const NetworkContext site_ = NetworkContext::STATICGenerateForDomain("a.com");
    const NetworkContexts contexts_{GLOBAL_NETWORK_CONTEXT, site_};
};

TEST_F(BandwidthManager, OwnRulesReplaceTheDefaultOnes) {
    manager_.SetRules(any_site_, Allow(1));
    manager_.DeleteRules(any_site_);  // ignored
    EXPECT_TRUE(manager_.TryToStartRequest(contexts_));
    EXPECT_FALSE(manager_.TryToStartRequest(contexts_));
    EXPECT_EQ(CountRequests(manager_, GLOBAL_NETWORK_CONTEXT), 1);
    EXPECT_EQ(manager_.GetWaitingEstimateAndContext(contexts_).second, site_);

    auto rules = std::make_shared<BandwidthRules>(std::set<BandwidthRule>{{BANDWIDTH_TYPE_REQUESTS, 60, 5}});
    manager_.AutoAddDomainMetadatas({std::make_shared<DomainMetadataPackage>("b.com"),
                                     DomainMetadataPackage("a.com", std::nullopt, rules).Duplicate()});
    EXPECT_TRUE(manager_.CanStartRequest(contexts_));
    manager_.SetRules(site_, BandwidthRules());
    EXPECT_FALSE(manager_.CanStartRequest(contexts_));
}

TEST_F(BandwidthManager, DoesNotSaveTheUsageOfPages) {
    NetworkContext page(NETWORK_CONTEXT_WATCHER_PAGE, Bytes("key"));
    manager_.SetRules(page, Allow(3));
    manager_.ReportRequestUsed({page, site_});
    auto stored = manager_.Duplicate();
    EXPECT_EQ(CountRequests(*stored, site_), 1);
    EXPECT_EQ(CountRequests(*stored, page), 0);
    EXPECT_TRUE(stored->AlreadyHaveExactlyTheseBandwidthRules(page, Allow(3)));
}

TEST_F(BandwidthManager, LeavesAHostInTroubleAlone) {
    const NetworkContexts other{GLOBAL_NETWORK_CONTEXT, NetworkContext::STATICGenerateForDomain("b.a.com"), site_};
    manager_.ReportTrouble(contexts_, HostTrouble::BUSY, 100);
    EXPECT_FALSE(manager_.TryToStartRequest(contexts_));
    EXPECT_FALSE(manager_.CanDoWork(contexts_));
    EXPECT_EQ(manager_.GetWaitingEstimateAndContext(contexts_), std::pair(int64_t{100}, site_));
    EXPECT_TRUE(manager_.TryToStartRequest(other));
    clock_.Advance(100);
    EXPECT_TRUE(manager_.TryToStartRequest(contexts_));

    // Each trouble in a row prolongs the wait; an answer that is younger ends it.
    manager_.ReportTrouble(contexts_, HostTrouble::ERROR);
    EXPECT_EQ(manager_.GetHostWait(contexts_).seconds, 10);
    clock_.Advance(10);
    manager_.ReportTrouble(contexts_, HostTrouble::ERROR);
    EXPECT_EQ(manager_.GetHostWait(contexts_).seconds, 20);
    manager_.ReportAnswer(contexts_, GetUptime() - 1);
    EXPECT_EQ(manager_.GetHostWait(contexts_).seconds, 20);
    manager_.ReportAnswer(contexts_, GetUptime());
    manager_.ReportTrouble(contexts_, HostTrouble::ERROR);
    EXPECT_EQ(manager_.GetHostWait(contexts_).seconds, 0);
}

TEST_F(BandwidthManager, TellsADeadHostFromADeadNetwork) {
    const NetworkContexts other{NetworkContext::STATICGenerateForDomain("b.com")};
    manager_.ReportAnswer(other, GetUptime());
    clock_.Advance(100);
    manager_.ReportTrouble(contexts_, HostTrouble::UNREACHABLE);
    EXPECT_EQ(manager_.GetHostWait(contexts_).reason, "connection failed");
    EXPECT_TRUE(manager_.MayNetworkBeDown(contexts_));
    clock_.Advance(1);
    manager_.ReportAnswer(other, GetUptime());
    EXPECT_EQ(manager_.GetHostWait(contexts_).seconds, 0);
    manager_.ReportTrouble(contexts_, HostTrouble::UNREACHABLE);
    EXPECT_FALSE(manager_.MayNetworkBeDown(contexts_));
}

TEST_F(BandwidthManager, SpacesOutGalleryPages) {
    ClientOptions options;
    auto take = [&](const char* name) { return manager_.TryToConsumeAGalleryToken("a.com", name, options).first; };
    EXPECT_TRUE(take("download page"));
    EXPECT_TRUE(take("watcher"));
    clock_.Advance(15);
    EXPECT_FALSE(take("download page"));
    clock_.Advance(1);
    EXPECT_TRUE(take("download page"));
}

}  // namespace
}  // namespace tarvel::client
