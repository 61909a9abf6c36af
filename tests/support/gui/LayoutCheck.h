#pragma once

#include <string>
#include <vector>

class wxWindow;

namespace tarvel::test {

// Describes what is wrong with the layout of the shown children of a window: one that is in no sizer although its
// parent has one, is empty, is cut off, overlaps a sibling or lies outside a parent that does not scroll, and a
// top-level window that is larger than 1366x768. A child that floats above its siblings on purpose says so with
// SetName("overlay").
std::vector<std::string> FindLayoutFaults(wxWindow& window);

// Waits until the window is painted, and fails the test for each fault. Every modal dialog gets this by itself; call it
// for frames, and after turning to another page of a book.
void CheckLayout(wxWindow& window);

}  // namespace tarvel::test
