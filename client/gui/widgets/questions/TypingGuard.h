#pragma once

class wxDialog;
class wxKeyEvent;

namespace tarvel::client {

// Whoever types one entry after another does not see at once that Enter has opened a question. What they go on typing
// must not answer it:
//
//     const TypingGuard guard(dialog);
//     return dialog.ShowModal();
//
// Letters do nothing in that question, and for a second after one, no other key but Escape does. A held key never
// answers. Nothing of this holds for a question that was opened otherwise than by a key in an entry box (see
// UnenteredText.h). GUI thread only.
class TypingGuard {
public:
    explicit TypingGuard(wxDialog& question);
    ~TypingGuard();
    TypingGuard(const TypingGuard&) = delete;
    TypingGuard& operator=(const TypingGuard&) = delete;

private:
    void EventCharHook(wxKeyEvent& event);

    wxDialog& question_;
    const bool is_needed_;
    double last_letter_at_;
};

}  // namespace tarvel::client
