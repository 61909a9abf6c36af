#include "server/http/TarvelResourceTarvelNetwork.h"

#include "foundation/base/Exceptions.h"
#include "foundation/network/repository/Account.h"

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

void CheckMayChangeAnything(const TarvelRequest& request) {
    const auto& account = request.tarvel_account;
    if (account && std::get<repository::AccountType::Permissions>(account->GetAccountType()->ToTuple()).empty()) {
        throw InsufficientCredentialsException("You do not have permission to do that.");
    }
}

}  // namespace

void TarvelResourceTarvelNetwork::CallbackParseGETArgs(TarvelRequest& request) {
    request.parsed_request_args = repository::ParseTarvelNetworkGETArgs(request.query);
}

void TarvelResourceTarvelNetwork::CallbackParsePOSTArgs(TarvelRequest& request) {
    ReportDataUsed(request, static_cast<int64_t>(request.body.size()));
    if (GetBodyKind(request) != BodyKind::JSON) return;
    auto wait_for_turn = [&] {
        CheckMayChangeAnything(request);
        WaitForLargeBodyTurn(request);
    };
    if (request.body.size() > SMALL_BODY_SIZE) wait_for_turn();
    const Bytes body(request.body.Read(MAX_JSON_SIZE));
    if (!request.large_body_turn && !body.empty() && UnfoldsToLargeText(body)) wait_for_turn();
    request.parsed_request_args = repository::ParseNetworkBytesToParsedTarvelArgs(body);
}

}  // namespace tarvel::server
