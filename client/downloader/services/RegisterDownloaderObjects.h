#pragma once

namespace tarvel::client {

// Makes every stored object of the downloader readable. Calling it again is harmless.
void RegisterDownloaderObjects();

}  // namespace tarvel::client
