#include "client/core/commands/ShortcutsManager.h"

#include <algorithm>

#include <fmt/format.h>

#include "client/core/db_actions/StoredObjectActions.h"
#include "foundation/base/Globals.h"
#include "foundation/base/ReportErrors.h"
#include "foundation/runtime/database/TarvelDB.h"
#include "foundation/runtime/threads/Publisher.h"
#include "foundation/runtime/threads/Workers.h"

namespace tarvel::client {

std::vector<std::string> RenameShortcutSets(const std::vector<std::string>& in_use, const ShortcutSetNames& new_names) {
    std::vector<std::string> names;
    for (const std::string& name : in_use) {
        const auto found = new_names.find(name);
        if (found == new_names.end()) {
            names.push_back(name);
        } else if (!found->second.empty()) {
            names.push_back(found->second);
        }
    }
    std::ranges::sort(names);
    return names;
}

ShortcutsManager::ShortcutsManager(TarvelDB& db, Publisher& publisher, Workers& workers, const KnownServices& services)
    : db_(db), publisher_(publisher), workers_(workers), services_(services) {}

void ShortcutsManager::Start() {
    publisher_.sub(topic::notify_new_shortcuts_data, weak_from_this(), [this] {
        workers_.CallToThread("refresh shortcuts", [self = shared_from_this()] { self->RefreshShortcuts(); });
    });
    ReportErrors([&] { RefreshShortcuts(); });  // a damaged set must not keep the client from starting
}

void ShortcutsManager::RefreshShortcuts() {
    Lock lock(refresh_lock_);
    auto sets = std::make_shared<Sets>();
    for (const auto& object :
         db_.Read(action::serialisable_named, SERIALISABLE_TYPE_SHORTCUT_SET, std::nullopt, std::nullopt)) {
        auto set = ExpectSerialisable<ShortcutSet>(object);
        sets->insert_or_assign(set->GetName(), *set);
    }
    sets_.Store(std::move(sets));
    publisher_.pub(topic::notify_new_shortcuts_gui);
}

std::optional<ApplicationCommand> ShortcutsManager::GetCommand(const std::vector<std::string>& set_names,
                                                               const Shortcut& shortcut,
                                                               const std::optional<Shortcut>& alias) const {
    const auto sets = sets_.Load();
    for (const std::string& name : set_names) {
        auto set = sets->find(name);
        if (set == sets->end()) continue;
        auto command = set->second.GetCommand(shortcut);
        if (!command && alias) command = set->second.GetCommand(*alias);
        if (!command) continue;
        if (TG::gui_report_mode) ShowText(fmt::format("command matched: {}", command->ToString(services_)));
        return command;
    }
    return std::nullopt;
}

std::map<std::string, std::vector<Shortcut>> ShortcutsManager::GetNamesToShortcuts(
    std::string_view simple_action) const {
    const auto sets = sets_.Load();
    std::map<std::string, std::vector<Shortcut>> result;
    for (const auto& [name, set] : *sets) {
        if (auto shortcuts = set.GetShortcuts(simple_action); !shortcuts.empty()) result[name] = std::move(shortcuts);
    }
    return result;
}

std::vector<std::string> ShortcutsManager::GetCustomSetNames() const {
    const auto sets = sets_.Load();
    std::vector<std::string> names;
    for (const auto& [name, set] : *sets) {
        if (!std::ranges::count(SHORTCUTS_RESERVED_NAMES, name)) names.push_back(name);
    }
    return names;
}

}  // namespace tarvel::client
