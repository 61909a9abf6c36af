#include "client/core/commands/ShortcutSet.h"

#include "client/core/services/KnownServices.h"

namespace tarvel::client {

namespace {

// Version 1 stored one accelerator flag of the toolkit.
std::vector<ShortcutModifier> GetModifiersOfAccelerator(int flag) {
    if (flag == 1) return {SHORTCUT_MODIFIER_ALT};
    if (flag == 2) return {SHORTCUT_MODIFIER_CTRL};
    if (flag == 4) return {SHORTCUT_MODIFIER_SHIFT};
    return {};
}

std::optional<ApplicationCommand> GetVersion1Command(const std::optional<ServiceKey>& service_key,
                                                     const JsonValue& data) {
    if (!service_key) return ApplicationCommand(FromJson<std::string>(data));
    // Before the services are known, the value tells a tag from a rating.
    bool is_tag = data.is_string();
    if (auto services = GetServicesOfStoredObjects()) {
        auto service = services->FindKnownService(*service_key);
        if (!service) return std::nullopt;
        is_tag = Contains(TAG_SERVICES, service->type);
        if (!is_tag && !Contains(RATINGS_SERVICES, service->type)) return std::nullopt;
    }
    return ApplicationCommand(ApplicationCommand::Content{
        *service_key, is_tag ? CONTENT_TYPE_MAPPINGS : CONTENT_TYPE_RATINGS, CONTENT_UPDATE_FLIP, data});
}

Shortcut Key(int key) {
    return {SHORTCUT_TYPE_KEYBOARD, key};
}
Shortcut Ctrl(int key) {
    return {SHORTCUT_TYPE_KEYBOARD, key, {SHORTCUT_MODIFIER_CTRL}};
}
Shortcut Shift(int key) {
    return {SHORTCUT_TYPE_KEYBOARD, key, {SHORTCUT_MODIFIER_SHIFT}};
}
Shortcut Mouse(int button, std::vector<ShortcutModifier> modifiers = {}) {
    return {SHORTCUT_TYPE_MOUSE, button, std::move(modifiers)};
}

ShortcutSet MakeSet(std::string name, const std::vector<std::pair<std::string, std::vector<Shortcut>>>& actions) {
    ShortcutSet set(std::move(name));
    for (const auto& [simple_action, shortcuts] : actions) {
        for (const Shortcut& shortcut : shortcuts) set.SetCommand(shortcut, ApplicationCommand(simple_action));
    }
    return set;
}

}  // namespace

std::optional<ApplicationCommand> ShortcutSet::GetCommand(const Shortcut& shortcut) const {
    auto found = commands_.find(shortcut);
    if (found == commands_.end()) return std::nullopt;
    return found->second;
}

std::vector<Shortcut> ShortcutSet::GetShortcuts(std::string_view simple_action) const {
    std::vector<Shortcut> shortcuts;
    for (const auto& [shortcut, command] : commands_) {
        auto name = std::get_if<std::string>(&command.GetData());
        if (name && *name == simple_action) shortcuts.push_back(shortcut);
    }
    return shortcuts;
}

void ShortcutSet::SetCommand(const Shortcut& shortcut, ApplicationCommand command) {
    commands_.insert_or_assign(shortcut, std::move(command));
}

JsonValue ShortcutSet::GetSerialisableInfo() const {
    JsonList pairs;
    for (const auto& [shortcut, command] : commands_)
        pairs.push_back(ToJsonList(shortcut.GetSerialisableTuple(), command.GetSerialisableTuple()));
    return pairs;
}

void ShortcutSet::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    using Pair = std::pair<std::shared_ptr<Shortcut>, std::shared_ptr<ApplicationCommand>>;
    commands_.clear();
    for (const auto& [shortcut, command] : FromJson<std::vector<Pair>>(info)) SetCommand(*shortcut, *command);
}

std::pair<int, JsonValue> ShortcutSet::UpdateSerialisableInfo(int version, JsonValue old_info) {
    if (version != 1) return Serialisable::UpdateSerialisableInfo(version, std::move(old_info));
    JsonValue mouse_actions;
    std::vector<std::tuple<int, int, std::pair<std::optional<ServiceKey>, JsonValue>>> keyboard_actions;
    ReadJsonList(old_info, mouse_actions, keyboard_actions);
    ShortcutSet updated;
    for (const auto& [modifier, key, target] : keyboard_actions) {
        if (auto command = GetVersion1Command(target.first, target.second))
            updated.SetCommand({SHORTCUT_TYPE_KEYBOARD, key, GetModifiersOfAccelerator(modifier)}, *command);
    }
    return {2, updated.GetSerialisableInfo()};
}

std::vector<ShortcutSet> GetDefaultShortcuts() {
    const std::vector<Shortcut> up{Key(SHORTCUT_KEY_UP), Key(SHORTCUT_KEY_NUMPAD_UP)};
    return {
        MakeSet("archive_delete_filter",
                {
                    {"archive_delete_filter_keep",
                     {Mouse(SHORTCUT_MOUSE_LEFT), Key(SHORTCUT_KEY_SPACE), Key(FunctionKey(7))}},
                    {"archive_delete_filter_delete",
                     {Mouse(SHORTCUT_MOUSE_RIGHT), Key(SHORTCUT_KEY_DELETE), Key(SHORTCUT_KEY_NUMPAD_DELETE)}},
                    {"archive_delete_filter_back", {Mouse(SHORTCUT_MOUSE_MIDDLE), Key(SHORTCUT_KEY_BACK)}},
                    {"archive_delete_filter_skip", up},
                }),
        MakeSet("duplicate_filter",
                {
                    {"duplicate_filter_this_is_better_and_delete_other",
                     {Mouse(SHORTCUT_MOUSE_LEFT), Key(SHORTCUT_KEY_SPACE)}},
                    {"duplicate_filter_alternates", {Mouse(SHORTCUT_MOUSE_RIGHT)}},
                    {"duplicate_filter_back", {Mouse(SHORTCUT_MOUSE_MIDDLE)}},
                    {"duplicate_filter_skip", up},
                }),
        MakeSet("media",
                {
                    {"manage_file_ratings", {Key(FunctionKey(4))}},
                    {"manage_file_tags", {Key(FunctionKey(3))}},
                    {"archive_file", {Key(FunctionKey(7))}},
                    {"inbox_file", {Shift(FunctionKey(7))}},
                    {"open_file_in_external_program", {Ctrl('E')}},
                    {"remove_file_from_view", {Ctrl('R')}},
                    {"launch_the_archive_delete_filter", {Key(FunctionKey(12))}},
                    {"copy_file", {Ctrl('C')}},
                }),
        MakeSet("main_gui",
                {
                    {"refresh", {Key(FunctionKey(5))}},
                    {"new_page", {Key(FunctionKey(9)), Ctrl('T')}},
                    {"synchronised_wait_switch", {Ctrl('I')}},
                    {"set_media_focus", {Ctrl('M')}},
                    {"show_hide_splitters",
                     {Shortcut(SHORTCUT_TYPE_KEYBOARD, 'R', {SHORTCUT_MODIFIER_CTRL, SHORTCUT_MODIFIER_SHIFT})}},
                    {"set_search_focus", {Ctrl('S')}},
                    {"unclose_page", {Ctrl('U')}},
                    {"close_page", {Ctrl('W')}},
                    {"redo", {Ctrl('Y')}},
                    {"undo", {Ctrl('Z')}},
                }),
        MakeSet("media_viewer_browser",
                {
                    {"view_previous",
                     {Key(SHORTCUT_KEY_UP), Key(SHORTCUT_KEY_LEFT), Key(SHORTCUT_KEY_NUMPAD_UP),
                      Key(SHORTCUT_KEY_NUMPAD_LEFT), Key(SHORTCUT_KEY_PAGEUP), Key(SHORTCUT_KEY_NUMPAD_PAGEUP),
                      Mouse(SHORTCUT_MOUSE_SCROLL_UP)}},
                    {"view_next",
                     {Key(SHORTCUT_KEY_DOWN), Key(SHORTCUT_KEY_RIGHT), Key(SHORTCUT_KEY_NUMPAD_DOWN),
                      Key(SHORTCUT_KEY_NUMPAD_RIGHT), Key(SHORTCUT_KEY_PAGEDOWN), Key(SHORTCUT_KEY_NUMPAD_PAGEDOWN),
                      Mouse(SHORTCUT_MOUSE_SCROLL_DOWN)}},
                    {"view_first", {Key(SHORTCUT_KEY_HOME), Key(SHORTCUT_KEY_NUMPAD_HOME)}},
                    {"view_last", {Key(SHORTCUT_KEY_END), Key(SHORTCUT_KEY_NUMPAD_END)}},
                }),
        MakeSet("media_viewer",
                {
                    {"move_animation_to_previous_frame", {Ctrl('B')}},
                    {"move_animation_to_next_frame", {Ctrl('N')}},
                    {"switch_between_fullscreen_borderless_and_regular_framed_window", {Key('F')}},
                    {"switch_between_100_percent_and_canvas_zoom", {Key('Z')}},
                    {"zoom_in",
                     {Key(SHORTCUT_KEY_ADD), Key(SHORTCUT_KEY_NUMPAD_ADD),
                      Mouse(SHORTCUT_MOUSE_SCROLL_UP, {SHORTCUT_MODIFIER_CTRL})}},
                    {"zoom_out",
                     {Key(SHORTCUT_KEY_SUBTRACT), Key(SHORTCUT_KEY_NUMPAD_SUBTRACT),
                      Mouse(SHORTCUT_MOUSE_SCROLL_DOWN, {SHORTCUT_MODIFIER_CTRL})}},
                    {"pan_up", {Shift(SHORTCUT_KEY_UP)}},
                    {"pan_down", {Shift(SHORTCUT_KEY_DOWN)}},
                    {"pan_left", {Shift(SHORTCUT_KEY_LEFT)}},
                    {"pan_right", {Shift(SHORTCUT_KEY_RIGHT)}},
                }),
    };
}

}  // namespace tarvel::client
