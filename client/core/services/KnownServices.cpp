#include "client/core/services/KnownServices.h"

#include "foundation/base/Snapshot.h"

namespace tarvel::client {

namespace {

using WeakServices = std::weak_ptr<const KnownServices>;

Snapshot<WeakServices>& GetSnapshot() {
    static Snapshot<WeakServices>& services = *new Snapshot<WeakServices>(std::make_shared<WeakServices>());
    return services;
}

}  // namespace

void SetServicesOfStoredObjects(WeakServices services) {
    GetSnapshot().Store(std::make_shared<WeakServices>(std::move(services)));
}

std::shared_ptr<const KnownServices> GetServicesOfStoredObjects() {
    return GetSnapshot().Load()->lock();
}

}  // namespace tarvel::client
