#pragma once

#include <memory>

#include "foundation/base/Actions.h"
#include "foundation/base/ContentUpdate.h"

namespace tarvel::client {

// What the client knows about files, tags and services has changed. The "data" topics bring the shared records up to
// date; the "gui" topics follow, so that a view always finds them changed.
using ContentUpdatesPtr = std::shared_ptr<const ServiceKeysToContentUpdates>;
using ServiceUpdatesPtr = std::shared_ptr<const ServiceKeysToServiceUpdates>;
inline constexpr Topic<ContentUpdatesPtr> content_updates_data{"content_updates_data"};
inline constexpr Topic<ContentUpdatesPtr> content_updates_gui{"content_updates_gui"};
inline constexpr Topic<ServiceUpdatesPtr> service_updates_data{"service_updates_data"};
inline constexpr Topic<ServiceUpdatesPtr> service_updates_gui{"service_updates_gui"};

}  // namespace tarvel::client
