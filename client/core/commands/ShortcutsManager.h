#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "client/core/commands/ShortcutSet.h"
#include "foundation/base/Actions.h"
#include "foundation/base/Mutex.h"
#include "foundation/base/Snapshot.h"

namespace tarvel {
class Publisher;
class TarvelDB;
class Workers;
}  // namespace tarvel

namespace tarvel::client {

class KnownServices;

// The new names of custom sets by their former ones; empty for a deleted set.
using ShortcutSetNames = std::map<std::string, std::string>;
// Follows sets that are in use. Returns the sorted names of those that are left. Names without a new one stay.
std::vector<std::string> RenameShortcutSets(const std::vector<std::string>& in_use, const ShortcutSetNames& new_names);

namespace topic {
inline constexpr Topic<ShortcutSetNames> renamed_shortcut_sets{"renamed_shortcut_sets"};
inline constexpr Topic<> notify_new_shortcuts_data{"notify_new_shortcuts_data"};  // the stored sets have changed
inline constexpr Topic<> notify_new_shortcuts_gui{"notify_new_shortcuts_gui"};    // the manager has the new ones
}  // namespace topic

// The stored shortcut sets in memory. Owned by the controller. Thread-safe; the queries never wait.
class ShortcutsManager : public std::enable_shared_from_this<ShortcutsManager> {
public:
    ShortcutsManager(TarvelDB& db, Publisher& publisher, Workers& workers, const KnownServices& services);

    // Reads the sets, and from then on has a worker read them again after each topic::notify_new_shortcuts_data.
    void Start();
    // Reads the sets and publishes topic::notify_new_shortcuts_gui. Waits for the database.
    void RefreshShortcuts();

    // The command of the first named set that maps the shortcut or, if it does not, the alias.
    std::optional<ApplicationCommand> GetCommand(const std::vector<std::string>& set_names, const Shortcut& shortcut,
                                                 const std::optional<Shortcut>& alias = std::nullopt) const;
    // The shortcuts that run a simple action, by the name of their set.
    std::map<std::string, std::vector<Shortcut>> GetNamesToShortcuts(std::string_view simple_action) const;
    std::vector<std::string> GetCustomSetNames() const;  // sorted

private:
    using Sets = std::map<std::string, ShortcutSet>;

    TarvelDB& db_;
    Publisher& publisher_;
    Workers& workers_;
    const KnownServices& services_;
    Snapshot<Sets> sets_{std::make_shared<Sets>()};
    Mutex refresh_lock_;  // one refresh at a time, so that the newest stays; only workers take it
};

}  // namespace tarvel::client
