#pragma once

// Keeps keys and clicks in order. An input method, such as IBus on GNOME, takes each key and gives it back a moment
// later; what the user has pressed since waits for that, but not for ever. GUI thread only.

namespace tarvel::client {

// Call it before each press: the toolkit puts a handler of its own in the place of this one whenever it waits for the
// clipboard.
void WatchEvents();

bool IsInputWaiting();  // whether anything waits for the answer to a key

}  // namespace tarvel::client
