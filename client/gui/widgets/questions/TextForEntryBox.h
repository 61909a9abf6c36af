#pragma once

#include <memory>

class wxDialog;
class wxKeyEvent;

namespace tarvel::client {

// Whoever types one entry after another does not see at once that Enter has opened a question. The text that they go on
// typing must not answer it. The entry box gets it, with each Enter in it, once the question is closed:
//
//     TextForEntryBox text(dialog);
//     return dialog.ShowModal();
//
// Text is each letter, and whatever follows letters without a pause up to an Enter, such as the arrow that chooses a
// suggestion. All else answers, as do Escape, the second of two Enters and the mouse. A held key does not answer.
// Nothing of this holds for a question that was opened otherwise than by a key in an entry box (see UnenteredText.h).
// GUI thread only.
class TextForEntryBox {
public:
    explicit TextForEntryBox(wxDialog& question);
    ~TextForEntryBox();
    TextForEntryBox(const TextForEntryBox&) = delete;
    TextForEntryBox& operator=(const TextForEntryBox&) = delete;

private:
    class Keys;

    void EventCharHook(wxKeyEvent& event);
    bool IsText(unsigned key);  // a GDK key value

    wxDialog& question_;
    std::shared_ptr<Keys> keys_;  // null for a question that was opened otherwise
    double last_letter_at_;
    bool line_has_letters_ = false;
};

}  // namespace tarvel::client
