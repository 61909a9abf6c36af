#include "client/gui/pages/commands/DuplicateRelationCommands.h"

#include <fmt/format.h>

#include "client/gui/pages/commands/DuplicateCommands.h"
#include "client/gui/widgets/questions/Questions.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "client/media/db_actions/DuplicateActions.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/runtime/database/TarvelDB.h"

namespace tarvel::client {

namespace {

// The question about several files gets their number in place of "{}".
void ConfirmAndWrite(wxWindow* parent, GUIContext& context, const std::vector<Hash>& hashes,
                     const WriteAction<void(std::vector<Hash>)>& write, std::string_view question_for_one,
                     fmt::format_string<std::string> question_for_several, const YesNoOptions& options) {
    if (hashes.empty() || !CanTakeBackDuplicates(parent, hashes)) return;
    const std::string question = hashes.size() == 1 ? std::string(question_for_one)
                                                    : fmt::format(question_for_several, ToHumanInt(std::ssize(hashes)));
    if (Confirm(parent, question, options)) context.db().Write(write, hashes);
}

}  // namespace

void ClearFalsePositives(wxWindow* parent, GUIContext& context, const std::vector<Hash>& hashes) {
    ConfirmAndWrite(parent, context, hashes, action::clear_false_positive_relations,
                    "Are you sure you want to clear this file of its false-positive relations?\n\n"
                    "False-positive relations are recorded between alternate groups, so this change will also affect "
                    "any files this file is alternate to.\n\n"
                    "All affected files will be queued up for another potential duplicates search, so you will likely "
                    "see at least one of them again in the duplicate filter.",
                    "Are you sure you want to clear these {} files of their false-positive relations?\n\n"
                    "False-positive relations are recorded between alternate groups, so this change will also affect "
                    "all alternate files to your selection.\n\n"
                    "All affected files will be queued up for another potential duplicates search, so you will likely "
                    "see some of them again in the duplicate filter.",
                    {.focus_no = true});
}

void DissolveAlternateGroup(wxWindow* parent, GUIContext& context, const std::vector<Hash>& hashes) {
    ConfirmAndWrite(parent, context, hashes, action::dissolve_alternates_group,
                    "Are you sure you want to dissolve this file's entire alternates group?\n\n"
                    "This will completely remove all duplicate, alternate, and false-positive relations for all files "
                    "in the group and set them to come up again in the duplicate filter.\n\n"
                    "This is a potentially big change that throws away many previous decisions and cannot be undone. "
                    "If you can achieve your result just by removing some alternate members, do that instead.",
                    "Are you sure you want to dissolve these {} files' entire alternates groups?\n\n"
                    "This will completely remove all duplicate, alternate, and false-positive relations for all "
                    "alternate groups of all files selected and set them to come up again in the duplicate filter.\n\n"
                    "This is a potentially huge change that throws away many previous decisions and cannot be undone. "
                    "If you can achieve your result just by removing some alternate members, do that instead.",
                    {.focus_no = true});
}

void DissolveDuplicateGroup(wxWindow* parent, GUIContext& context, const std::vector<Hash>& hashes) {
    ConfirmAndWrite(
        parent, context, hashes, action::dissolve_duplicates_group,
        "Are you sure you want to dissolve this file's duplicate group?\n\n"
        "This will split the duplicates group back into individual files and remove any alternate relations they have. "
        "They will be queued back up in the duplicate filter for reprocessing.\n\n"
        "This could be a big change that throws away many previous decisions and cannot be undone. If you can achieve "
        "your result just by removing one or two members, do that instead.",
        "Are you sure you want to dissolve these {} files' duplicate groups?\n\n"
        "This will split all the files' duplicates groups back into individual files and remove any alternate "
        "relations they have. They will all be queued back up in the duplicate filter for reprocessing.\n\n"
        "This could be a huge change that throws away many previous decisions and cannot be undone. If you can achieve "
        "your result just by removing some members, do that instead.",
        {.focus_no = true});
}

void RemoveFromAlternateGroup(wxWindow* parent, GUIContext& context, const std::vector<Hash>& hashes) {
    ConfirmAndWrite(parent, context, hashes, action::remove_alternates_member,
                    "Are you sure you want to remove this file from its alternates group?\n\n"
                    "Alternate relationships are stored between duplicate groups, so this will pull any duplicates of "
                    "your file with it.\n\n"
                    "The removed file (and any duplicates) will be queued up for another potential duplicates search, "
                    "so you will likely see at least one again in the duplicate filter.",
                    "Are you sure you want to remove these {} files from their alternates groups?\n\n"
                    "Alternate relationships are stored between duplicate groups, so this will pull any duplicates of "
                    "these files with them.\n\n"
                    "The removed files (and any duplicates) will be queued up for another potential duplicates search, "
                    "so you will likely see some again in the duplicate filter.",
                    {.focus_no = true});
}

void RemoveFromDuplicateGroup(wxWindow* parent, GUIContext& context, const std::vector<Hash>& hashes) {
    ConfirmAndWrite(parent, context, hashes, action::remove_duplicates_member,
                    "Are you sure you want to remove this file from its duplicate group?\n\n"
                    "The remaining group will be otherwise unaffected and will keep its alternate relationships.\n\n"
                    "The removed file will be queued up for another potential duplicates search, so you will likely "
                    "see it again in the duplicate filter.",
                    "Are you sure you want to remove these {} files from their duplicate groups?\n\n"
                    "The remaining groups will be otherwise unaffected and keep their alternate relationships.\n\n"
                    "The removed files will be queued up for another potential duplicates search, so you will likely "
                    "see them again in the duplicate filter.",
                    {.focus_no = true});
}

void RemovePotentials(wxWindow* parent, GUIContext& context, const std::vector<Hash>& hashes) {
    ConfirmAndWrite(parent, context, hashes, action::remove_potential_pairs,
                    "Are you sure you want to remove all of this file's potentials?\n\n"
                    "This will mean it (or any of its duplicates) will not appear in the duplicate filter unless new "
                    "potentials are found with new files. Use this command if the file has accidentally received many "
                    "false positive potential relationships.",
                    "Are you sure you want to remove all of these {} files' potentials?\n\n"
                    "This will mean they (or any of their duplicates) will not appear in the duplicate filter unless "
                    "new potentials are found with new files. Use this command if the files have accidentally received "
                    "many false positive potential relationships.",
                    {.focus_no = true});
}

void ResetPotentialSearch(wxWindow* parent, GUIContext& context, const std::vector<Hash>& hashes) {
    ConfirmAndWrite(parent, context, hashes, action::reset_potential_search_status,
                    "Are you sure you want to search this file for potential duplicates again?\n\n"
                    "This will not remove any existing potential pairs, and will typically not find any new "
                    "relationships unless an error has occurred.",
                    "Are you sure you want to search these {} files for potential duplicates again?\n\n"
                    "This will not remove any existing potential pairs, and will typically not find any new "
                    "relationships unless an error has occurred.",
                    {});
}

}  // namespace tarvel::client
