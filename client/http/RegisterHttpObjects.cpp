#include "client/http/RegisterHttpObjects.h"

#include "client/http/APIManager.h"

namespace tarvel::client {

void RegisterHttpObjects() {
    RegisterSerialisable<APIPermissions>();
    RegisterSerialisable<APIManager>();
}

}  // namespace tarvel::client
