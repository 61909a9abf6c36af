#pragma once

namespace tarvel::client {

// Registers the stored types of this folder. They contain those of RegisterParsingObjects.
void RegisterDomainObjects();

}  // namespace tarvel::client
