#pragma once

#include <string_view>

#include "client/core/tags/TagSet.h"

namespace tarvel::client {

// Whether an update of this kind would change the tag of a file that has these. What the user does is written only for
// such files, because undoing it changes all that were written.
bool WouldChangeTag(const StatusesToTags& file, ContentUpdateAction action, std::string_view tag);

}  // namespace tarvel::client
