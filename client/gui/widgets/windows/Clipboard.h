#pragma once

#include <filesystem>
#include <functional>
#include <optional>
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

// Returns at once. The callback gets nullopt when there is no text. When the program that holds it hangs, the callback
// runs minutes later. It must not throw.
using ClipboardTextCallback = std::function<void(std::optional<std::string> text)>;
void RequestClipboardText(ClipboardTextCallback callback);

// Waits for the text, but only for some seconds, and throws DataMissing when there is none.
std::string GetClipboardText();

}  // namespace tarvel::client
