#include "server/http/TarvelResourceTarvelNetwork.h"

#include "foundation/base/Exceptions.h"

namespace tarvel::server {

namespace {

constexpr uint64_t SMALL_BODY_SIZE = 2048;
constexpr size_t SMALL_TEXT_SIZE = 65536;

// Packed bytes may unfold to a thousand times their size, and each value of the text takes many times its own.
bool UnfoldsToLargeText(const Bytes& body) {
    try {
        DecompressText(body, SMALL_TEXT_SIZE);
        return false;
    } catch (const SerialisationException&) {
        return true;
    }
}

}  // namespace

void TarvelResourceTarvelNetwork::CallbackParseGETArgs(TarvelRequest& request) {
    request.parsed_request_args = repository::ParseTarvelNetworkGETArgs(request.query);
}

void TarvelResourceTarvelNetwork::CallbackParsePOSTArgs(TarvelRequest& request) {
    ReportDataUsed(request, static_cast<int64_t>(request.body.size()));
    if (GetBodyKind(request) != BodyKind::JSON) return;
    if (request.body.size() > SMALL_BODY_SIZE) WaitForLargeBodyTurn(request);
    const Bytes body(request.body.Read(MAX_JSON_SIZE));
    if (!request.large_body_turn && !body.empty() && UnfoldsToLargeText(body)) WaitForLargeBodyTurn(request);
    request.parsed_request_args = repository::ParseNetworkBytesToParsedTarvelArgs(body);
}

}  // namespace tarvel::server
