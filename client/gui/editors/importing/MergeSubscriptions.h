#pragma once

#include "client/downloader/importers/Subscription.h"

class wxWindow;

// Merging and separating subscriptions, with the questions that go with them. The given subscriptions are never
// changed. GUI thread only.
namespace tarvel::client {

using Subscriptions = std::vector<SubscriptionPtr>;

// Whether the subscriptions outnumber the sources of those that have queries.
bool MayBeMergeable(const Subscriptions& subscriptions);

// Both return the subscriptions that take the place of the given ones, or nullopt if there is to be no change. The
// names in the result may be in use; those that are to be kept come first.
std::optional<Subscriptions> AskToMerge(wxWindow* parent, const Subscriptions& subscriptions);
std::optional<Subscriptions> AskToSeparate(wxWindow* parent, const Subscriptions& subscriptions);

}  // namespace tarvel::client
