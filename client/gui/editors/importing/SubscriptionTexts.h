#pragma once

#include <set>

#include "client/downloader/importers/Subscription.h"
#include "client/gui/widgets/lists/ListCell.h"

namespace tarvel {
class TarvelDB;
}

// What the subscription editors show of subscriptions and their queries.
namespace tarvel::client {

ListRow GetSubscriptionRow(const Subscription& subscription);
ListRow GetSubscriptionQueryRow(const Subscription& subscription, const SubscriptionQuery& query);

std::string GetSubscriptionDelayText(const Subscription& subscription);  // or "no recent errors"

// Equal texts stand for equal settings. Of the queues, which may be long, they hold only the keys
// and the times of the last change.
std::string DescribeQuerySettings(const SubscriptionQuery& query);
std::string DescribeSubscriptionSettings(const Subscription& subscription);

// One line that counts the query's files by what the user did with them. It waits for the database.
std::string ReadQueryQualityInfo(TarvelDB& db, const std::string& name, const FileSeedCache& cache);

// The lines of a text that was pasted into a list of queries.
struct PastedQueries {
    PastedQueries(std::string_view text, const std::set<std::string>& listed_texts);

    std::string GetMessage() const;  // empty if all are new

    std::set<std::string> present;
    std::set<std::string> added;
};

}  // namespace tarvel::client
