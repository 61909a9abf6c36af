#include "client/gui/manage/options/OptionTexts.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include <fmt/format.h>

#include "client/downloader/domains/URLTools.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

std::optional<double> ParseDecimal(std::string_view text) {
    text = Trim(text);
    double number = 0;
    const auto [end, error] = std::from_chars(text.begin(), text.end(), number);
    if (error != std::errc() || end != text.end() || !std::isfinite(number)) return std::nullopt;
    return number;
}

std::string FormatZooms(const std::vector<double>& zooms) {
    std::vector<std::string> texts;
    for (double zoom : zooms) {
        texts.push_back(fmt::format("{}", zoom));
        if (texts.back().find_first_of(".e") == std::string::npos) texts.back() += ".0";
    }
    return JoinTexts(texts, ",");
}

std::optional<std::vector<double>> ParseZooms(std::string_view text) {
    std::vector<double> zooms;
    for (std::string_view piece : SplitAt(text, ',')) {
        const std::optional<double> zoom = ParseDecimal(piece);
        if (!zoom) return std::nullopt;
        if (*zoom > 0) zooms.push_back(*zoom);
    }
    return zooms;
}

int64_t ToWholePercentage(double fraction) {
    return std::isfinite(fraction) ? static_cast<int64_t>(std::clamp(fraction, 0.0, 1.0) * 100 + 1e-9) : 0;
}

}  // namespace tarvel::client
