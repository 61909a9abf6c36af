#pragma once

#include <gtk/gtk.h>
#include <wx/event.h>
#include <wx/timer.h>

#include "client/gui/widgets/presses/InView.h"

class wxButton;

namespace tarvel::client {

class NewDialog;

// Whoever types one tag after another, or judges one file after another, does not see at once that a question has
// opened. What they go on pressing must not answer it, so it takes no answer, and its buttons are grey, until they have
// paused for a second. After files were judged, that lasts for some seconds at most.
//
//     const QuestionPause pause(dialog, QuestionPause::FROM_THE_BEGINNING);
//     return dialog.ShowModal();
//
// Enter, Escape, Tab and a click elsewhere than the last one are meant for the question and do not prolong the pause.
// GUI thread only.
class QuestionPause {
public:
    enum Start {
        FROM_THE_BEGINNING,
        FROM_THE_FIRST_LETTER,
        IF_TYPING,  // so, too, but only if a key in an entry box has opened the question (see UnenteredText.h)
    };
    QuestionPause(NewDialog& question, Start start);
    ~QuestionPause();
    QuestionPause(const QuestionPause&) = delete;
    QuestionPause& operator=(const QuestionPause&) = delete;

private:
    static gboolean TakeKey(GtkWidget* window, const GdkEvent* event, QuestionPause* self);
    void EventCharHook(wxKeyEvent& event);
    void EventClose(wxCloseEvent& event);
    void Prolong();
    void Check();

    NewDialog& question_;
    const Start start_;
    const guint32 opened_at_ = GetServerTime();
    wxTimer timer_;  // runs during the pause
    InView last_press_;
    guint32 last_key_at_ = GetLastPressTime();
    wxPoint pointer_;                     // at that press
    wxButton* focused_button_ = nullptr;  // before the pause
};

}  // namespace tarvel::client
