#include "client/downloader/importers/HostsOfRun.h"

#include "client/downloader/domains/NetworkBandwidthManager.h"
#include "client/downloader/network/NetworkEngine.h"
#include "client/downloader/seeds/ImportContext.h"

namespace tarvel::client {

namespace {

constexpr int MAX_REFUSALS = 20;  // of a host that gives nothing else

}  // namespace

NetworkJobFactory HostsOfRun::Watch(NetworkJobFactory factory) {
    return [this, factory = std::move(factory)](const std::string& url, NetworkJobArguments arguments) {
        NetworkJobPtr job = factory(url, std::move(arguments));
        if (std::string reason = GetReasonToWait(*job); !reason.empty()) {
            asked_.clear();  // the refusal says nothing about the hosts that were asked
            throw ServerBusyException(reason);
        }
        asked_.push_back(job->GetDomain());
        return job;
    };
}

std::string HostsOfRun::GetReasonToWait(const NetworkJob& job) const {
    const auto host = hosts_.find(job.GetDomain());
    if (host != hosts_.end() && !host->second.reason_to_rest.empty()) return host->second.reason_to_rest;
    const auto wait = GetImportContext().engine.bandwidth_manager().GetHostWait(job.GetNetworkContexts());
    return wait.seconds > LONGEST_WAIT ? std::string(wait.reason) : "";
}

// A host that never answers costs a minute each time, and one that refuses everything may have hundreds of files.
void HostsOfRun::EndItem(Refusal refusal, const std::string& note) {
    if (asked_.empty() || refusal == Refusal::CLIENT) return;
    Host& host = hosts_[asked_.back()];
    host.gave_any |= refusal == Refusal::NONE;
    ++host.num_items;
    if (!host.gave_any && (refusal == Refusal::SILENCE || host.num_items >= MAX_REFUSALS)) {
        host.reason_to_rest = GetShortNote(note);
    }
}

}  // namespace tarvel::client
