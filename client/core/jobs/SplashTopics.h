#pragma once

#include <string>

#include "foundation/base/Actions.h"

namespace tarvel::client::topic {

// Like splash_set_title_text and splash_set_status_text, for progress that changes often: the text is not logged, and a
// new title leaves the lines below it as they are.
inline constexpr Topic<std::string> splash_set_title_text_quietly{"splash_set_title_text_quietly"};
inline constexpr Topic<std::string> splash_set_status_text_quietly{"splash_set_status_text_quietly"};

}  // namespace tarvel::client::topic
