#include <fmt/format.h>
#include <wx/menu.h>

#include "client/gui/pages/commands/MediaMenus.h"
#include "client/gui/pages/commands/MergeOptionsDialogs.h"
#include "client/gui/pages/thumbnails/MediaPanel.h"
#include "client/gui/pages/thumbnails/MediaPanelActions.h"
#include "client/gui/pages/thumbnails/ThumbnailMenu.h"
#include "client/gui/widgets/windows/Menus.h"
#include "client/media/db_actions/DuplicateActions.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/runtime/database/TarvelDB.h"

// The submenu "file relationships" of ThumbnailMenu.

namespace tarvel::client {

namespace {

int64_t GetCount(const FileDuplicateInfo& info, DuplicateType type) {
    const auto found = info.counts.find(type);
    return found == info.counts.end() ? 0 : found->second;
}

}  // namespace

void ThumbnailMenu::AddFileRelationshipsMenu(wxMenu* parent) {
    wxMenu* menu = AppendSubmenu(parent, "file relationships");
    wxMenu* set_menu = CreateMenu();
    // Opening the menu must not wait for a long database job.
    if (context_.db().CurrentlyDoingJob()) {
        AppendMenuLabel(menu, "could not fetch file's duplicates (db currently locked)");
        AppendMenuLabel(set_menu, "could not fetch info to check for available file actions (db currently locked)");
    } else {
        const FileDuplicateInfo info =
            context_.db().Read(action::file_duplicate_info, list_.GetFileServiceKey(), focused_->GetHash());
        AddViewRelationsMenu(menu, info);
        AddSetRelationshipItems(set_menu, info);
    }
    AppendMenuUnlessEmpty(menu, set_menu, "set relationship");

    if (list_.GetFocusedMedia()->HasImages()) {
        wxMenu* similar = AppendSubmenu(menu, "find similar-looking files");
        const char* description = "Search for files that look like the selected ones.";
        AddCommand(similar, "exact match", description, "get_similar_to_exact");
        AddCommand(similar, "very similar", description, "get_similar_to_very_similar");
        AddCommand(similar, "similar", description, "get_similar_to_similar");
        AddCommand(similar, "speculative", description, "get_similar_to_speculative");
    }
    if (menu->GetMenuItemCount() == 0) {
        AppendMenuLabel(menu, "no file relationships or actions available for this file at present");
    }
}

void ThumbnailMenu::AddViewRelationsMenu(wxMenu* parent, const FileDuplicateInfo& info) {
    wxMenu* menu = CreateMenu();
    auto add = [&](std::string_view label, DuplicateType type) {
        AppendMenuItem(
            menu, label, "Show these files in a new page.",
            [&actions = actions_, hash = focused_->GetHash(), type] { actions.ShowDuplicatesInNewPage(hash, type); });
    };
    if (GetCount(info, DUPLICATE_MEMBER) > 0) {
        if (info.is_king) {
            AppendMenuLabel(menu, "this is the best quality file of its group");
        } else {
            add("show the best quality file of this file's group", DUPLICATE_KING);
        }
        AppendSeparator(menu);
    }
    for (const DuplicateType type :
         {DUPLICATE_MEMBER, DUPLICATE_ALTERNATE, DUPLICATE_FALSE_POSITIVE, DUPLICATE_POTENTIAL}) {
        const int64_t count = GetCount(info, type);
        if (count > 0) add(fmt::format("{} {}", ToHumanInt(count), duplicate_type_string_lookup[type]), type);
    }
    AppendMenuUnlessEmpty(parent, menu, "view this file's relations");
}

void ThumbnailMenu::AddSetRelationshipItems(wxMenu* menu, const FileDuplicateInfo& info) {
    if (!info.is_king) {
        AddCommand(menu, "set this file as the best quality of its group",
                   "Make the focused file the king of its group.", "duplicate_media_set_focused_king");
    }

    wxMenu* reset = CreateMenu();
    auto add = [&](bool available, std::string_view label, const char* command) {
        if (available) AddCommand(reset, label, "Take back earlier decisions about the focused file.", command);
    };
    const bool in_duplicate_group = GetCount(info, DUPLICATE_MEMBER) > 0;
    const bool in_alternate_group = GetCount(info, DUPLICATE_ALTERNATE) > 0;
    add(Contains(MIMES_WE_CAN_PHASH, focused_->GetMime()), "schedule this file to be searched for potentials again",
        "duplicate_media_reset_focused_potential_search");
    add(GetCount(info, DUPLICATE_POTENTIAL) > 0, "remove this file's potential relationships",
        "duplicate_media_remove_focused_potentials");
    add(in_duplicate_group && !info.is_king, "remove this file from its duplicate group",
        "duplicate_media_remove_focused_from_duplicate_group");
    add(in_duplicate_group, "dissolve this file's duplicate group completely",
        "duplicate_media_dissolve_focused_duplicate_group");
    add(in_alternate_group, "remove this file from its alternate group",
        "duplicate_media_remove_focused_from_alternate_group");
    add(in_alternate_group, "dissolve this file's alternate group completely",
        "duplicate_media_dissolve_focused_alternate_group");
    add(GetCount(info, DUPLICATE_FALSE_POSITIVE) > 0,
        "delete all false-positive relationships this file's alternate group has with other groups",
        "duplicate_media_clear_focused_false_positives");
    AppendMenuUnlessEmpty(menu, reset, "remove/reset for this file");

    if (multiple_selected_) AddSelectionRelationshipItems(menu);
}

void ThumbnailMenu::AddSelectionRelationshipItems(wxMenu* menu) {
    auto add = [&](std::string_view label, const char* command) {
        AddCommand(menu, label, "Set this relationship among the selected files.", command);
    };
    AppendSeparator(menu);
    add(fmt::format("set this file as better than the {} other selected", ToHumanInt(std::ssize(selected_files_) - 1)),
        "duplicate_media_set_focused_better");
    add("set all selected as same quality duplicates", "duplicate_media_set_same_quality");
    AppendSeparator(menu);
    add("set all selected as alternates", "duplicate_media_set_alternate");
    add("set a relationship with custom metadata merge options", "duplicate_media_set_custom");
    if (std::ranges::any_of(selected_, &Media::IsCollection)) {
        AppendSeparator(menu);
        add("set selected collections as groups of alternates", "duplicate_media_set_alternate_collections");
    }
    AppendSeparator(menu);
    add("set all possible pair combinations as 'potential' duplicates for the duplicates filter.",
        "duplicate_media_set_potential");

    if (advanced_mode_) {
        wxMenu* reset = CreateMenu();
        auto add_reset = [&](std::string_view label, const char* command) {
            AddCommand(reset, label, "Take back earlier decisions about the selected files.", command);
        };
        add_reset("schedule these files to be searched for potentials again", "duplicate_media_reset_potential_search");
        add_reset("remove these files' potential relationships", "duplicate_media_remove_potentials");
        add_reset("dissolve these files' duplicate groups completely", "duplicate_media_dissolve_duplicate_group");
        add_reset("dissolve these files' alternate groups completely", "duplicate_media_dissolve_alternate_group");
        add_reset("delete all false-positive relationships these files' alternate groups have with other groups",
                  "duplicate_media_clear_false_positives");
        if (reset->GetMenuItemCount() > 0) AppendSeparator(menu);
        AppendMenuUnlessEmpty(menu, reset, "remove/reset for all selected");
    }

    AppendSeparator(menu);
    wxMenu* defaults = AppendSubmenu(menu, "edit default duplicate metadata merge options");
    for (const DuplicateType type : GetTypesWithMergeOptions(context_.options())) {
        AppendMenuItem(defaults,
                       fmt::format("for {}{}", duplicate_type_string_lookup[type],
                                   type == DUPLICATE_ALTERNATE ? " (advanced!)" : ""),
                       "Edit what happens when you set this status.", [&panel = panel_, &context = context_, type] {
                           EditDefaultMergeOptions(&panel, context, type);
                       });
    }
}

}  // namespace tarvel::client
