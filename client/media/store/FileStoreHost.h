#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include <fmt/format.h>

#include "foundation/base/text/Print.h"

namespace tarvel::client {

// What the file store and its upkeep ask of the client around them. Called on any thread, never with the store locked.
// The defaults are those of a client without a window.
class FileStoreHost {
public:
    virtual ~FileStoreHost() = default;

    // Shows a message box and returns when the user closes it.
    virtual void ShowMessageAndWait(const std::string& title, const std::string& text) {
        ShowText(fmt::format("{}\n{}", title, text));
    }

    // A private folder for copies of the user's files, which may be readable for everybody. It goes with the client.
    virtual std::optional<std::filesystem::path> GetTemporaryFolder() const { return std::nullopt; }

    virtual bool JustWokeFromSleep() { return false; }  // the computer did; network drives may not be there yet
    virtual bool CurrentlyIdle() { return true; }       // the user is away
    virtual bool GoodTimeToStartBackgroundWork() { return true; }
};

}  // namespace tarvel::client
