#pragma once

// The bodies of the background jobs that run the stored importers. Each reads its objects afresh, and raises its flag
// in Globals.h for as long as any of them is at work, so that editors can wait for it.

namespace tarvel::client {

void DAEMONCheckImportFolders();

// Runs each subscription on a thread of its own, a few at a time, and returns when all those threads have ended.
void DAEMONSynchroniseSubscriptions();

}  // namespace tarvel::client
