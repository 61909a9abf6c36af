#pragma once

#include <string_view>

class wxTextCtrl;
class wxWindow;

// Some text boxes only add what they hold to a list, on Enter or with an "add" button. What is still in such a box when
// its dialog closes would be lost, so dialogs ask first. GUI thread only.

namespace tarvel::client {

// Call it once the box holds its first text, which the user did not type.
void MarkAsEntryBox(wxTextCtrl* box);
bool IsEntryBox(const wxTextCtrl& box);

// Whether the user has typed something into a marked box of this window, hidden pages included, and not entered it.
bool HasUnenteredText(const wxWindow& window);

// Before the window's value is used: asks whether to go on without such texts, once for each. Counts the first text of
// a box, too, if the user sees it.
bool ConfirmWithoutUnenteredText(wxWindow* window);

// A question before the user's work is dropped. Enter and Escape keep the work.
inline constexpr std::string_view CANCEL_QUESTION =
    "Are you sure you want to cancel? You have uncommitted changes that will be lost.";
bool ConfirmLoss(wxWindow* parent, std::string_view question);

}  // namespace tarvel::client
