#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "client/downloader/seeds/SeedWork.h"

namespace tarvel::client {

// Which hosts one run of a subscription asks. One that never answers or refuses everything rests until the next run,
// and one that is busy for long until it is free. The queries and files of all others go on. For one thread.
//
//     hosts.BeginItem();
//     const Refusal refusal = seed->WorkOnURL(cache, {hosts.Watch(factory), …}, …);
//     hosts.EndItem(refusal, seed->GetNote());
class HostsOfRun {
public:
    static constexpr int64_t LONGEST_WAIT = 90;  // seconds; shorter ones only slow the work down

    // The same jobs, but a request to a host that rests is a ServerBusyException.
    NetworkJobFactory Watch(NetworkJobFactory factory);
    std::string GetReasonToWait(const NetworkJob& job) const;  // for its host. Empty: it may be asked
    bool MustWait(const NetworkJob& job) const { return !GetReasonToWait(job).empty(); }

    // Around the work on each page of a search and each file.
    void BeginItem() { asked_.clear(); }
    void EndItem(Refusal refusal, const std::string& note);
    bool HasAskedFurther() const { return asked_.size() > 1; }  // so the first request of the item was answered

    void ForgetAll() { hosts_.clear(); }

private:
    struct Host {
        bool gave_any = false;  // that was wanted
        int num_items = 0;
        std::string reason_to_rest;  // if not empty
    };
    std::map<std::string, Host> hosts_;  // by domain
    std::vector<std::string> asked_;     // for the item at hand
};

}  // namespace tarvel::client
