#pragma once

#include "client/gui/widgets/base/DesktopDialogs.h"

namespace tarvel::client {

// ChooseSaveFile without the question whether to replace an existing file. Defined in DesktopDialogs.cpp.
std::optional<std::filesystem::path> ChooseFileToAppendTo(wxWindow* parent, std::string message,
                                                          std::filesystem::path initial);

}  // namespace tarvel::client
