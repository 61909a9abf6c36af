#pragma once

#include <filesystem>
#include <memory>
#include <string>
#include <utility>
#include <variant>
#include <vector>

#include "foundation/base/Bytes.h"
#include "foundation/base/serialisation/Serialisable.h"
#include "foundation/files/images/PixelArray.h"

namespace tarvel::client {

// People share objects as pictures: a card that says what it is, and below it the bytes as grey pixels. All versions of
// the client read them:
//
//     one channel of 8 bits. Rows 0 to T-1: the card; its first two pixels are T, the higher byte first.
//     From row T on: the payload's length in four bytes, the highest first; the payload; zeros to the row's end.

// Paints the card. This one knows only ASCII, in plain strokes; windows have one with the desktop's font.
class CardPainter {
public:
    struct Line {
        std::string text;
        double scale;  // of the default font's size
        int x, y;      // its top left corner
    };

    virtual ~CardPainter() = default;
    virtual Resolution MeasureText(const std::string& text, double scale) const;
    virtual PixelArray Paint(Resolution resolution, const std::vector<Line>& lines) const;  // dark on white
};

// Throws "Could not save the png!" when that fails, once the reason was shown.
void DumpToPng(int width, const Bytes& payload, const std::string& title, const std::string& payload_description,
               const std::string& text, const std::filesystem::path& path, const CardPainter& painter = CardPainter());

// The payload. Throws an error that tells the user what is wrong with the picture.
Bytes LoadFromPng(const std::filesystem::path& path);

// What kind of object the payload is, for the card: "3 GUG, 1 Page Parser" in a list.
std::string GetPayloadTypeString(const SerialisableBase& object);
std::string GetPayloadDescription(const std::string& type, const Bytes& payload);  // with its size

// What can be exported: bytes as they are, a string as UTF-8, an object as its network bytes.
using Payload = std::variant<Bytes, std::string, std::shared_ptr<const SerialisableBase>>;
Bytes GetPayloadBytes(const Payload& payload);
std::pair<std::string, Bytes> GetPayloadDescriptionAndBytes(const Payload& payload);

}  // namespace tarvel::client
