#include <gtest/gtest.h>

#include "client/core/RegisterCoreObjects.h"
#include "client/core/commands/ShortcutSet.h"
#include "tests/support/client/FakeServices.h"

namespace tarvel::client {

namespace {

TEST(Shortcuts, AreShownByTheirNames) {
    const std::pair<Shortcut, std::string> cases[] = {
        {{}, "f7"},
        {{SHORTCUT_TYPE_KEYBOARD, 'A', {SHORTCUT_MODIFIER_SHIFT}}, "shift+a"},
        {{SHORTCUT_TYPE_KEYBOARD, FunctionKey(5), {SHORTCUT_MODIFIER_ALT, SHORTCUT_MODIFIER_CTRL}}, "ctrl+alt+f5"},
        {{SHORTCUT_TYPE_KEYBOARD, SHORTCUT_KEY_NUMPAD0 + 9}, "numpad 9"},
        {{SHORTCUT_TYPE_KEYBOARD, 127}, "delete"},
        {{SHORTCUT_TYPE_KEYBOARD, '['}, "["},
        {{SHORTCUT_TYPE_KEYBOARD, 200}, "unknown key"},
        {{SHORTCUT_TYPE_MOUSE, SHORTCUT_MOUSE_SCROLL_UP, {SHORTCUT_MODIFIER_CTRL}}, "ctrl+scroll up"},
        {{SHORTCUT_TYPE_MOUSE, 99}, "unknown key"},
    };
    for (const auto& [shortcut, text] : cases) EXPECT_EQ(shortcut.ToString(), text);
}

TEST(Shortcuts, ASetKeepsItsStoredForm) {
    RegisterCoreObjects();
    const auto set =
        CreateFromString<ShortcutSet>(R"([2, "mine", 2, [[[41, 1, [0, 344, [1, 0]]], [42, 2, [0, "refresh"]]]]])");
    EXPECT_EQ(
        set->GetCommand({SHORTCUT_TYPE_KEYBOARD, FunctionKey(5), {SHORTCUT_MODIFIER_CTRL, SHORTCUT_MODIFIER_ALT}}),
        ApplicationCommand("refresh"));
    EXPECT_EQ(set->DumpToString(), R"([2, "mine", 2, [[[41, 1, [0, 344, [0, 1]]], [42, 2, [0, "refresh"]]]]])");
}

TEST(Shortcuts, Version1LosesOnlyTheActionsOfServicesThatAreGone) {
    RegisterCoreObjects();
    const ServiceKey tags = Bytes::FromHex("aa"), stars = Bytes::FromHex("bb");
    const std::shared_ptr<KnownServices> services(
        new test::FakeServices{{tags, LOCAL_TAG, "tags"}, {stars, LOCAL_RATING_NUMERICAL, "stars"}});
    SetServicesOfStoredObjects(services);
    const auto set = CreateFromString<ShortcutSet>(R"([2, "old", 1, [[[0, 0, [null, "dropped"]]],
        [[2, 65, [null, "archive_file"]], [4, 66, ["aa", "blue"]], [1, 67, ["bb", 0.5]], [0, 68, ["cc", 1.0]]]]])");

    using Content = ApplicationCommand::Content;
    EXPECT_EQ(set->size(), 3u);
    EXPECT_EQ(set->GetCommand({SHORTCUT_TYPE_KEYBOARD, 'A', {SHORTCUT_MODIFIER_CTRL}}),
              ApplicationCommand("archive_file"));
    EXPECT_EQ(set->GetCommand({SHORTCUT_TYPE_KEYBOARD, 'B', {SHORTCUT_MODIFIER_SHIFT}}),
              ApplicationCommand(Content{tags, CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_FLIP, "blue"}));
    EXPECT_EQ(set->GetCommand({SHORTCUT_TYPE_KEYBOARD, 'C', {SHORTCUT_MODIFIER_ALT}}),
              ApplicationCommand(Content{stars, CONTENT_TYPE_RATINGS, CONTENT_UPDATE_FLIP, 0.5}));
}

TEST(Shortcuts, TheDefaultSetsHoldOnlyActionsThatTheyMayHold) {
    const auto sets = GetDefaultShortcuts();
    ASSERT_EQ(sets.size(), SHORTCUTS_RESERVED_NAMES.size());
    for (const ShortcutSet& set : sets) {
        auto allowed = std::ranges::find_if(simple_shortcut_name_to_action_lookup,
                                            [&](auto& entry) { return entry.first == set.GetName(); });
        ASSERT_NE(allowed, std::end(simple_shortcut_name_to_action_lookup));
        for (const auto& [shortcut, command] : set)
            EXPECT_TRUE(std::ranges::count(allowed->second, std::get<std::string>(command.GetData())))
                << shortcut.ToString();
    }
}

}  // namespace

}  // namespace tarvel::client
