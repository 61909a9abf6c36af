#pragma once

#include <filesystem>

namespace tarvel {

// Makes the key and the self-signed certificate with which a server speaks TLS, good for ten years, and writes both as
// PEM files that only their owner may read and nobody may write. Leaves neither file when that fails.
void GenerateOpenSSLCertAndKeyFile(const std::filesystem::path& cert_path, const std::filesystem::path& key_path);

}  // namespace tarvel
