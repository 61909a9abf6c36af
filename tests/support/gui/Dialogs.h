#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <vector>

class wxDialog;
class wxMenu;

// Modal dialogs in tests. Say what happens to a dialog before the call that opens it:
//
//     AnswerNextDialog("yes", "Delete these files?");
//     OnNextDialog([](wxDialog& dialog) {
//         Find<wxTextCtrl>(dialog).SetValue("new name");
//         Screenshot(dialog, "rename");
//         Click(dialog, "ok");
//     });
//
// Dialogs take these in the order in which they were given. Each dialog gets the layout check first. A dialog that
// nobody expects, one that its steps leave open, and steps that no dialog takes all fail the test.

namespace tarvel::test {

void OnNextDialog(std::function<void(wxDialog&)> steps);

// Clicks a button of the next dialog, whose texts (see GetTexts) must contain `expected_text`.
void AnswerNextDialog(std::string button_label, std::string expected_text = "");
void CancelNextDialog(std::string expected_text = "");  // by Escape

// For a dialog that opens later, from a posted call or a worker: waits until all steps given so far have run.
void WaitForDialogs();

// Message boxes are closed at once. Returns the texts of those since the last call; one that is never taken fails the
// test.
std::vector<std::string> TakeMessageBoxes();

// The next file or folder chooser answers with these paths; none cancels it.
void AnswerNextChooser(std::vector<std::filesystem::path> paths);

// The steps get the next popup menu in place of the screen (see ChooseMenuItem).
void OnNextMenu(std::function<void(wxMenu&)> steps);
void ChooseFromNextMenu(std::vector<std::string> path);

// For tests that do not know what will open: the steps get every dialog and popup menu that is not expected otherwise,
// without a layout check, and unexpected choosers are cancelled. It lasts until the client ends.
void OnEveryOtherDialogAndMenu(std::function<void(wxDialog&)> dialog_steps, std::function<void(wxMenu&)> menu_steps);

// TestClient calls these two.
void StartWatchingDialogs();
void StopWatchingDialogs();

}  // namespace tarvel::test
