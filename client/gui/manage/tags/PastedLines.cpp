#include "client/gui/manage/tags/PastedLines.h"

#include <fmt/format.h>

#include "client/gui/widgets/windows/Clipboard.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/text/ComposeText.h"
#include "foundation/base/text/Text.h"
#include "foundation/files/reading/InputFile.h"

namespace tarvel::client {

std::vector<std::string> GetClipboardLines() {
    try {
        return DeserialiseNewlinedTexts(ComposeText(GetClipboardText()));
    } catch (const TarvelException& error) {
        throw VetoException(error.what());
    }
}

std::vector<std::string> ReadFileLines(const std::filesystem::path& path) {
    constexpr size_t BLOCK_SIZE = 1 << 20;
    std::string text;
    bool is_text = true;
    try {
        // Reading stops at the first NUL, so that a video chosen by mistake does not fill the memory.
        const InputFile file(path);
        while (is_text) {
            const std::vector<uint8_t> block = file.ReadAt(std::ssize(text), BLOCK_SIZE);
            if (block.empty()) break;
            is_text = std::ranges::find(block, 0) == block.end();
            text.append(block.begin(), block.end());
        }
    } catch (const TarvelException& error) {
        throw VetoException(error.what());
    }
    if (!is_text || !IsValidUTF8(text))
        throw VetoException(fmt::format("\"{}\" is not a text file in UTF-8.", path.filename().string()));
    return DeserialiseNewlinedTexts(ComposeText(text));
}

}  // namespace tarvel::client
