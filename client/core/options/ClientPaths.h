#pragma once

#include <filesystem>
#include <string>

namespace tarvel::client {

class ClientOptions;
struct LegacyOptions;

// Deleting and opening as the user's options want it. Any thread may call these.

void DeletePath(const std::filesystem::path& path, const LegacyOptions& options, bool always_delete_fully = false);

void LaunchURLInWebBrowser(const std::string& url, const ClientOptions& options);
void LaunchPathInWebBrowser(const std::filesystem::path& path, const ClientOptions& options);

}  // namespace tarvel::client
