#pragma once

#include <string>
#include <string_view>

namespace tarvel {

// The same text with each accented letter as one character where there is one (NFC). Some systems write the names of
// their files with letter and accent apart, while keyboards do not. Invalid UTF-8 comes out as U+FFFD.
std::string ComposeText(std::string_view text);

}  // namespace tarvel
