// What a stranger may send as the body of a request to a repository, behind its packing.

#include "foundation/base/Exceptions.h"
#include "foundation/base/serialisation/RegisterBaseObjects.h"
#include "foundation/network/RegisterNetworkObjects.h"
#include "foundation/network/repository/Account.h"
#include "foundation/network/repository/RepositoryProtocol.h"

using namespace tarvel;

// Reads the argument and uses it, as far as it goes.
template <class T, class Use>
void Try(const ParsedRequestArguments& arguments, const char* name, Use use) {
    try {
        use(arguments.Get<T>(name));
    } catch (const TarvelException&) {
    }
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    RegisterBaseObjects();
    RegisterNetworkObjects();
    ParsedRequestArguments arguments;
    try {
        arguments =
            repository::ParseNetworkBytesToParsedTarvelArgs(CompressText({reinterpret_cast<const char*>(data), size}));
    } catch (const TarvelException&) {
        return 0;
    }
    Try<repository::AccountPtr>(arguments, "account", [](const repository::AccountPtr& account) {
        account->GetStatusString();
        account->GetBandwidthStringsAndGaugeTuples();
        account->GetBandwidthCurrentMonthSummary();
        ToJson(account);
    });
    Try<BandwidthTracker>(arguments, "tracker", [](const std::shared_ptr<BandwidthTracker>& tracker) {
        tracker->GetMonthlyDataUsage();
        for (int64_t time_delta : {1, 10, 300, 100000, 10000000}) {
            tracker->GetUsage(BANDWIDTH_TYPE_DATA, time_delta, true);
            tracker->GetWaitingEstimate(BANDWIDTH_TYPE_DATA, time_delta, 1);
        }
        tracker->ReportDataUsed(5);
    });
    return 0;
}
