#include "client/downloader/network/LoginProcess.h"

#include "foundation/base/ScopeExit.h"

namespace tarvel::client {

void LoginProcess::Start() {
    ScopeExit finish([this] { done_ = true; });
    DoStart();
}

}  // namespace tarvel::client
