#include "server/http/TarvelResourceRestricted.h"

#include "foundation/base/Exceptions.h"
#include "foundation/network/repository/Account.h"

namespace tarvel::server {

namespace {

std::string_view Trim(std::string_view text) {
    constexpr const char* BLANKS = " \t\"";
    size_t first = text.find_first_not_of(BLANKS);
    return first == text.npos ? std::string_view() : text.substr(first, text.find_last_not_of(BLANKS) - first + 1);
}

std::optional<Bytes> ParseSessionKey(const TarvelRequest& request) {
    auto header = request.GetHeader("Cookie");
    if (!header) return std::nullopt;
    for (auto part : std::views::split(*header, ';')) {
        std::string_view cookie(part.begin(), part.end());
        size_t separator = cookie.find('=');
        if (separator == cookie.npos || Trim(cookie.substr(0, separator)) != "session_key") continue;
        try {
            return Bytes::FromHex(Trim(cookie.substr(separator + 1)));
        } catch (const SerialisationException&) {
            throw InsufficientCredentialsException("Problem parsing cookies for Session Cookie!");
        }
    }
    return std::nullopt;
}

}  // namespace

void TarvelResourceRestricted::CallbackEstablishAccountFromHeader(TarvelRequest& request) {
    auto& sessions = context_.session_manager;
    if (auto session_key = ParseSessionKey(request)) {
        request.tarvel_account = sessions.GetAccount(GetServiceKey(), *session_key);
    } else if (auto access_key = ParseTarvelNetworkAccessKey(request, false)) {
        request.tarvel_account = sessions.GetAccountFromAccessKey(GetServiceKey(), *access_key);
    } else {
        throw MissingCredentialsException("No credentials found in request!");
    }
    if (request.method == "POST") {
        CheckAccount(request);  // before the body is received and unpacked
        uint64_t needed = GetBodyKind(request) == BodyKind::JSON ? MAX_JSON_SIZE : READ_BLOCK_SIZE;
        request.max_body_size = std::min(request.max_body_size, needed);
    }
}

void TarvelResourceRestricted::CallbackCheckAccountRestrictions(TarvelRequest& request) {
    // What was uploaded is charged by now. It must not be refused for its own size.
    if (request.method != "POST") CheckAccount(request);
}

void TarvelResourceRestricted::CheckAccount(TarvelRequest& request) {
    request.tarvel_account->CheckFunctional();
}

void TarvelResourceRestricted::CheckBandwidth() const {
    if (!GetLiveService<ServerService>()->BandwidthOK()) {
        throw BandwidthException("This service has run out of bandwidth. Please try again later.");
    }
    if (!context_.services.GetAdmin()->ServerBandwidthOK()) {
        throw BandwidthException("This server has run out of bandwidth. Please try again later.");
    }
}

void TarvelResourceRestricted::ReportDataUsed(TarvelRequest& request, int64_t num_bytes) {
    TarvelResourceTarvelNetwork::ReportDataUsed(request, num_bytes);
    if (request.tarvel_account) request.tarvel_account->ReportDataUsed(num_bytes);
}

void TarvelResourceRestricted::ReportRequestUsed(TarvelRequest& request) {
    TarvelResourceTarvelNetwork::ReportRequestUsed(request);
    if (request.tarvel_account) request.tarvel_account->ReportRequestUsed();
}

}  // namespace tarvel::server
