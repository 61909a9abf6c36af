#pragma once

#include <filesystem>
#include <string>
#include <variant>
#include <vector>

#include "foundation/base/Actions.h"

class wxBitmap;

// The functions are for the GUI thread; other threads publish topic::clipboard.

namespace tarvel::client {

// A text, or files (offered as a file list and as text).
using ClipboardData = std::variant<std::string, std::vector<std::filesystem::path>>;

namespace topic {
inline constexpr Topic<ClipboardData> clipboard{"clipboard"};
}

// Both show a message box when the clipboard cannot be opened.
void ToClipboard(const ClipboardData& data);
void BitmapToClipboard(const wxBitmap& bitmap);

// Throws DataMissing when the clipboard holds no text, and another error when it cannot be opened.
std::string GetClipboardText();

}  // namespace tarvel::client
