#include "foundation/base/text/CountText.h"

#include <fmt/format.h>

#include "foundation/base/text/HumanTexts.h"

namespace tarvel {

std::string ToHumanCount(int64_t number, std::string_view unit) {
    return fmt::format("{} {}{}", ToHumanInt(number), unit, number == 1 ? "" : "s");
}

}  // namespace tarvel
