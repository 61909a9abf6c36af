#pragma once

#include <string>

#include "tests/support/WaitFor.h"

class wxWindow;

// The toolkit in a test process. All of the window test kit is for the GUI thread; WindowTest.h shows its use.

namespace tarvel::test {

// Starts the toolkit on a virtual display of this process. From then on a toolkit warning or assertion fails the test,
// and WaitFor runs the event loop. Calling it again does nothing.
void StartToolkit(int screen_width = 1366, int screen_height = 768);
void StopToolkit();

// Runs the calls that were posted so far, and destroys the windows that wait for it.
void RunPostedCalls();

// Waits until the top-level window of this window is on the screen, laid out and painted.
void WaitUntilPainted(wxWindow& window);

// Raises the window's top-level window and waits until it has the keyboard, as wxUIActionSimulator needs, and until a
// user could have seen it: a key that is pressed again at once is taken for the second half of a double press.
void Activate(wxWindow& window);

// Closes the "about" window, which belongs to GTK and so is none of the toolkit's windows.
void CloseAboutWindow();

// Saves a picture of the window, or of the whole display, as build/PRESET/screenshots/NAME.png.
void Screenshot(wxWindow& window, const std::string& name);
void Screenshot(const std::string& name);

}  // namespace tarvel::test
