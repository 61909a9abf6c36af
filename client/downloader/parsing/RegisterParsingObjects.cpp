#include "client/downloader/parsing/RegisterParsingObjects.h"

#include "client/downloader/parsing/PageParser.h"
#include "client/downloader/parsing/ParseFormulaCompound.h"
#include "client/downloader/parsing/ParseFormulaContextVariable.h"
#include "client/downloader/parsing/ParseFormulaHTML.h"
#include "client/downloader/parsing/ParseFormulaJSON.h"
#include "client/downloader/parsing/SimpleDownloaderParsingFormula.h"

namespace tarvel::client {

void RegisterParsingObjects() {
    RegisterSerialisable<StringMatch>();
    RegisterSerialisable<StringConverter>();
    RegisterSerialisable<ParseRuleHTML>();
    RegisterSerialisable<ParseFormulaHTML>();
    RegisterSerialisable<ParseFormulaJSON>();
    RegisterSerialisable<ParseFormulaCompound>();
    RegisterSerialisable<ParseFormulaContextVariable>();
    RegisterSerialisable<ContentParser>();
    RegisterSerialisable<PageParser>();
    RegisterSerialisable<SimpleDownloaderParsingFormula>();
}

}  // namespace tarvel::client
