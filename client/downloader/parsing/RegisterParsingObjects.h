#pragma once

namespace tarvel::client {

// Makes string matches and converters, formulae and parsers readable. Calling it again is harmless.
void RegisterParsingObjects();

}  // namespace tarvel::client
