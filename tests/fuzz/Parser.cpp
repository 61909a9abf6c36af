// The first line of the input is a shared definition: a formula, a converter or a page parser. The rest is the HTML,
// JSON or text that it is given.

#include <cstdint>
#include <cstdlib>
#include <string>

#include "client/downloader/parsing/PageParser.h"
#include "client/downloader/parsing/RegisterParsingObjects.h"

using namespace tarvel;
using namespace tarvel::client;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    RegisterParsingObjects();
    const std::string input(reinterpret_cast<const char*>(data), size);
    const std::string document = input.substr(input.find('\n') + 1);
    const ParsingContext context{{"url", "https://example.com/a/b?c"}};

    SerialisablePtr object;
    try {
        object = CreateFromString(input.substr(0, input.find('\n')));
    } catch (const SerialisationException&) {
        return 0;
    }
    if (object->Duplicate()->DumpToString() != object->DumpToString()) std::abort();

    try {
        if (auto converter = std::dynamic_pointer_cast<StringConverter>(object)) {
            converter->GetTransformationStrings();
            converter->Convert(document);
        } else if (auto formula = std::dynamic_pointer_cast<ParseFormula>(object)) {
            formula->ToPrettyMultilineString();
            formula->ParsePretty(context, document);
        } else if (auto parser = std::dynamic_pointer_cast<PageParser>(object)) {
            ConvertParsableContentToPrettyString(parser->GetParsableContent(), true);
            parser->ParsePretty(context, document);
        }
    } catch (const ParseException&) {
    }
    return 0;
}
