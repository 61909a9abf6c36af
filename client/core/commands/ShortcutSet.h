#pragma once

#include <map>
#include <optional>
#include <string_view>
#include <vector>

#include "client/core/commands/ApplicationCommand.h"
#include "client/core/commands/Shortcut.h"

namespace tarvel::client {

// A named map from shortcuts to commands. A value without a lock.
class ShortcutSet : public SerialisableNamed<ShortcutSet, SERIALISABLE_TYPE_SHORTCUT_SET, 2> {
public:
    using Serialisable::Serialisable;

    auto begin() const { return commands_.begin(); }  // pairs of shortcut and command
    auto end() const { return commands_.end(); }
    size_t size() const { return commands_.size(); }

    std::optional<ApplicationCommand> GetCommand(const Shortcut& shortcut) const;
    std::vector<Shortcut> GetShortcuts(std::string_view simple_action) const;
    void SetCommand(const Shortcut& shortcut, ApplicationCommand command);  // replaces the one that it had

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;
    std::pair<int, JsonValue> UpdateSerialisableInfo(int version, JsonValue old_info) override;

private:
    std::map<Shortcut, ApplicationCommand> commands_;
};

// The six built-in sets as a new database has them.
std::vector<ShortcutSet> GetDefaultShortcuts();

}  // namespace tarvel::client
