// Texts of unknown origin: tags, pasted lines, and bytes that claim an encoding.

#include <cstdlib>

#include "foundation/base/text/Tags.h"

using namespace tarvel;

namespace {

void Expect(bool holds) {
    if (!holds) abort();
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    std::string_view text(reinterpret_cast<const char*>(data), size);

    std::string tag = CleanTag(text);
    Expect(IsValidUTF8(tag) && CleanTag(tag) == tag);
    auto [tag_namespace, subtag] = SplitTag(tag);
    Expect(CombineTag(tag_namespace, subtag) == tag);
    HumanTextSortKey(text);
    for (const std::string& line : DeserialiseNewlinedTexts(text)) Expect(!line.empty());

    for (const char* encoding : {"utf-8", "utf-16", "shift_jis", "iso-2022-jp", ""}) {
        Expect(IsValidUTF8(NonFailingUnicodeDecode(text, encoding).text));
    }
    return 0;
}
