#pragma once

#include "client/gui/widgets/base/DesktopDialogs.h"

namespace tarvel::client {

// ChooseSaveFile without the question whether to replace an existing file: the caller appends to it, or asks later.
// Defined in DesktopDialogs.cpp.
std::optional<std::filesystem::path> ChooseFileToWrite(wxWindow* parent, std::string message,
                                                       std::filesystem::path initial, std::string wildcard = {});

}  // namespace tarvel::client
