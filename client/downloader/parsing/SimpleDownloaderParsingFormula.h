#pragma once

#include "client/downloader/parsing/ParseFormula.h"

namespace tarvel::client {

// A named formula whose results are URLs for the simple downloader to fetch.
class SimpleDownloaderParsingFormula
    : public SerialisableNamed<SimpleDownloaderParsingFormula, SERIALISABLE_TYPE_SIMPLE_DOWNLOADER_PARSE_FORMULA, 1> {
public:
    explicit SimpleDownloaderParsingFormula(std::string name = "new parsing formula",
                                            ParseFormulaPtr formula = MakeDefaultParseFormula())
        : Serialisable(std::move(name)), formula_(std::move(formula)) {}

    const ParseFormulaPtr& GetFormula() const { return formula_; }

protected:
    JsonValue GetSerialisableInfo() const override { return ToJson(formula_); }
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override {
        formula_ = FromJson<ParseFormulaPtr>(info);
    }

private:
    ParseFormulaPtr formula_;
};

}  // namespace tarvel::client
