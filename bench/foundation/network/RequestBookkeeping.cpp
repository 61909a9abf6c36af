// What a server does for each small request besides moving bytes: reading its arguments, testing the account and the
// service, and charging both.

#include <cstdio>

#include "foundation/base/Clock.h"
#include "foundation/network/repository/Account.h"
#include "foundation/network/repository/RepositoryProtocol.h"
#include "foundation/network/repository/ServerService.h"

using namespace tarvel;
using namespace tarvel::repository;

namespace {

class SteppingClock : public Clock {
public:
    double Now() const override { return now; }
    double now = 1'600'000'000;
};

}  // namespace

int main() {
    auto rules = std::make_shared<BandwidthRules>();
    for (int64_t time_delta : {60, 3600, 86400, 31 * 86400}) {
        rules->AddRule(BANDWIDTH_TYPE_DATA, time_delta, int64_t{1} << 60);
        rules->AddRule(BANDWIDTH_TYPE_REQUESTS, time_delta, int64_t{1} << 60);
    }
    Account account(Bytes(), AccountType::GenerateNewAccountTypeFromParameters("users", {}, rules), 1, std::nullopt);
    auto settings = server::ServerService::GenerateDefaultServiceDictionary(TAG_REPOSITORY);
    settings->Set("bandwidth_rules", rules);
    auto service = server::ServerService::GenerateService(Bytes(), TAG_REPOSITORY, "tags", 1, settings);
    {
        // A month of use, so that every span has all its buckets.
        SteppingClock clock;
        ScopedClock scoped(clock);
        double now = static_cast<double>(time(nullptr));
        for (int64_t ago = 31 * 86400; ago > 0; ago -= ago > 7200 ? 1800 : 1) {
            clock.now = now - static_cast<double>(ago);
            account.ReportDataUsed(1);
            account.ReportRequestUsed();
            service->ReportDataUsed(1);
            service->ReportRequestUsed();
        }
    }

    constexpr int REQUESTS = 100'000;
    const std::string query = "subject_hash=" + std::string(64, 'a') + "&subject_tag=series%3Aa%20tag&num=5";
    double start = GetNowPrecise();
    for (int i = 0; i < REQUESTS; ++i) ParseTarvelNetworkGETArgs(query).Get<int>("num");
    double parsed = GetNowPrecise();
    for (int i = 0; i < REQUESTS; ++i) {
        account.CheckFunctional();
        if (!service->BandwidthOK()) return 1;
    }
    double tested = GetNowPrecise();
    for (int i = 0; i < REQUESTS; ++i) {
        account.ReportDataUsed(100);
        account.ReportRequestUsed();
        service->ReportDataUsed(100);
        service->ReportRequestUsed();
    }
    double charged = GetNowPrecise();
    auto microseconds = [](double seconds) { return seconds / REQUESTS * 1e6; };
    std::printf("per request: arguments %.2f us, bandwidth tested %.2f us, charged %.2f us\n",
                microseconds(parsed - start), microseconds(tested - parsed), microseconds(charged - tested));
    std::printf("2,000 requests a second leave 500 us each\n");
}
