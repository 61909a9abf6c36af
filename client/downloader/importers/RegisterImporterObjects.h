#pragma once

namespace tarvel::client {

// Makes the seeds, their queues and all importers readable.
void RegisterImporterObjects();

}  // namespace tarvel::client
