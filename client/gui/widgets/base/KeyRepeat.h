#pragma once

namespace tarvel::client {

// A key that is held down sends its press again and again, and on GTK the toolkit does not say which events these are
// (wxKeyEvent::IsAutoRepeat has no value there). So a hook follows the presses and releases. GUI thread only.

void FollowKeys();  // from now on; further calls do nothing
// Whether the key event that is being handled is such a repeat, not the press itself.
bool IsKeyRepeat();
// Whether it is the second half of a double press, of which another window got the first half.
bool IsDoublePress();

}  // namespace tarvel::client
