#pragma once

#include <memory>
#include <utility>

#include "client/core/Topics.h"
#include "foundation/runtime/database/AfterJob.h"

namespace tarvel::client {

// Changes that views and shared records must follow once the job has succeeded.

inline void pub_content_updates_after_commit(AfterJob& after_job, ContentUpdatesPtr updates) {
    after_job.pub(topic::content_updates_data, updates);
    after_job.pub(topic::content_updates_gui, std::move(updates));
}

inline void pub_service_updates_after_commit(AfterJob& after_job, ServiceKeysToServiceUpdates changes) {
    auto updates = std::make_shared<const ServiceKeysToServiceUpdates>(std::move(changes));
    after_job.pub(topic::service_updates_data, updates);
    after_job.pub(topic::service_updates_gui, updates);
}

}  // namespace tarvel::client
