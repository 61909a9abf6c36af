#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "client/downloader/seeds/SeedWork.h"

namespace tarvel::client {

// Which hosts one run of a subscription asks. One that never answers or refuses everything rests until the next run,
// and one that is busy for long until it is free. All others go on. For one thread.
//
//     hosts.BeginItem();
//     Refusal refusal = seed->WorkOnURL(cache, {hosts.Watch(factory), …}, …);
//     refusal = hosts.EndItem(refusal, seed->GetNote());
class HostsOfRun {
public:
    static constexpr int64_t LONGEST_WAIT = 90;  // seconds; shorter ones only slow the work down

    // The same jobs, but a request to a host that rests is a ServerBusyException.
    NetworkJobFactory Watch(NetworkJobFactory factory);
    // Why the host of a request may not be asked, or nothing. `step` is 0 for the first request of an item, and 1 for
    // the file of a post: a site may refuse all files and still give its pages.
    std::string GetReasonToWait(const NetworkJob& job, size_t step) const;

    // Around the work on each page of a search and each file. A refusal by a host that is in trouble becomes HOST.
    void BeginItem() { asked_.clear(); }
    Refusal EndItem(Refusal refusal, const std::string& note);
    // Whether the site of that item gave anything in this run: a list, a post's page or a file.
    bool HasSiteGivenAny() const;

    void EndRests();

private:
    struct Host {
        bool gave_any = false;
        int num_refusals = 0;
        int num_silences = 0;
        std::string reason_to_rest = {};  // if not empty
    };
    Host& GetHost(size_t step) { return hosts_[{step, asked_[step]->GetDomain()}]; }

    std::map<std::pair<size_t, std::string>, Host> hosts_;  // by step and domain
    std::vector<NetworkJobPtr> asked_;                      // for the item at hand
};

}  // namespace tarvel::client
