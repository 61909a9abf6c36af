#pragma once

#include "foundation/base/Bytes.h"

namespace tarvel::client {

// What importers ask of the client around them; the controller implements it. Called on any thread, never with a lock
// held. The defaults are those of a client without windows.
class ImporterHost {
public:
    virtual ~ImporterHost() = default;

    virtual bool PageAlive(const Bytes& /*page_key*/) { return true; }
    virtual bool PageClosedButNotDestroyed(const Bytes& /*page_key*/) { return false; }  // its importer pauses

    // Waits until the database, the topics and the thumbnails have nothing to do. Throws ShutdownException.
    virtual void WaitUntilViewFree() {}
    virtual bool JustWokeFromSleep() { return false; }  // the computer did, so the network may not be up yet
};

}  // namespace tarvel::client
