#pragma once

namespace tarvel::client {

struct VersionStep;

// The part of a database update that rewrites the stored managers: downloader definitions, logins, bandwidth rules,
// sessions and the client API's keys. Called on the thread that boots, before any of them is loaded.
void UpdateStoredManagers(const VersionStep& step);

}  // namespace tarvel::client
