#include "server/http/TarvelResourceTarvelNetwork.h"

#include "foundation/base/Exceptions.h"

namespace tarvel::server {

void TarvelResourceTarvelNetwork::CallbackParseGETArgs(TarvelRequest& request) {
    request.parsed_request_args = repository::ParseTarvelNetworkGETArgs(request.query);
}

void TarvelResourceTarvelNetwork::CallbackParsePOSTArgs(TarvelRequest& request) {
    ReportDataUsed(request, static_cast<int64_t>(request.body.size()));
    if (GetBodyKind(request) != BodyKind::JSON) return;
    constexpr uint64_t HARMLESS_SIZE = 2048;  // packed bytes unfold to at most a thousand times their size
    if (request.body.size() > HARMLESS_SIZE) WaitForLargeBodyTurn(request);
    request.parsed_request_args =
        repository::ParseNetworkBytesToParsedTarvelArgs(Bytes(request.body.Read(MAX_JSON_SIZE)));
}

}  // namespace tarvel::server
