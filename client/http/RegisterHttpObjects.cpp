#include "client/http/RegisterHttpObjects.h"

#include "client/http/api/APIManager.h"

namespace tarvel::client {

void RegisterHttpObjects() {
    RegisterSerialisable<APIPermissions>();
    RegisterSerialisable<APIManager>();
}

}  // namespace tarvel::client
