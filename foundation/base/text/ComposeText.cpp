#include "foundation/base/text/ComposeText.h"

#include <fmt/format.h>
#include <unicode/bytestream.h>
#include <unicode/normalizer2.h>

#include "foundation/base/Exceptions.h"
#include "foundation/base/text/Text.h"

namespace tarvel {

std::string ComposeText(std::string_view text) {
    if (!IsValidUTF8(text)) return ComposeText(ReplaceInvalidUTF8(text));
    std::string result;
    icu::StringByteSink<std::string> sink(&result);
    UErrorCode status = U_ZERO_ERROR;
    const icu::Normalizer2* composer = icu::Normalizer2::getNFCInstance(status);
    if (U_SUCCESS(status)) {
        composer->normalizeUTF8(0, icu::StringPiece(text.data(), static_cast<int32_t>(text.size())), sink, nullptr,
                                status);
    }
    if (U_FAILURE(status)) throw TarvelException(fmt::format("Composing failed: {}", u_errorName(status)));
    return result;
}

}  // namespace tarvel
