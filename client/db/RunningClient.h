#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>

#include "foundation/base/Clock.h"
#include "foundation/base/Enumerations.h"
#include "foundation/base/Print.h"
#include "foundation/base/Yaml.h"

namespace tarvel::client {

class TagCensorshipManager;
class TagSiblingsManager;

// What the database asks the client that it serves. The defaults are those of a database alone, as in tests. Called on
// the database's thread; the answers must not wait for a window, which may be waiting for the database itself.
class RunningClient {
public:
    virtual ~RunningClient() = default;

    // Tells the user something serious while the client boots, and waits until they want to go on. The only operation
    // that may wait: the database's thread does not run yet.
    virtual void ShowMessageAndWait(const std::string& text) { ShowText(text); }

    // Whether maintenance in this mode, which may last until the stop time, should end now.
    virtual bool ShouldStopThisWork(MaintenanceMode /*mode*/, std::optional<int64_t> stop_time) {
        return TimeHasPassed(stop_time);
    }

    // ---- the rules between tags; null: there are none
    virtual const TagSiblingsManager* GetTagSiblings() { return nullptr; }
    virtual const TagCensorshipManager* GetTagCensorship() { return nullptr; }

    // ---- options
    virtual int64_t GetNumberOfGUISessionBackups() { return 10; }
    // The older options and their defaults, a map. Of the password only a digest is kept.
    virtual YamlValue GetDefaultOptions() { return YamlValue(std::map<std::string, YamlValue>()); }
    virtual void SetPasswordDigest(const std::optional<Bytes>& /*digest*/) {}
};

}  // namespace tarvel::client
