#pragma once

#include <algorithm>
#include <string>
#include <vector>

#include "client/gui/widgets/lists/ListLayout.h"
#include "client/gui/widgets/toolkit/Layout.h"
#include "client/gui/widgets/windows/Dialogs.h"

namespace tarvel::client {

// What the editors of downloader definitions share. GUI thread only.

class SpinCtrl;

// For the top of a panel's column: a help button whose menu opens a page of the help folder, as in
// HelpPageRow(this, "gugs", "gugs", "downloader_gugs.html"). The menu item names `topic`, its description `subject`.
LayoutItem HelpPageRow(wxWindow* parent, std::string_view topic, std::string_view subject, std::string page);

// The title of an editor that may be opened from within several others.
inline WindowTitle NestedTitle(std::string title) {
    return {std::move(title), "deeply_nested_dialog"};
}

// A size in characters, reduced on a small display so that two such controls still fit side by side.
wxSize FitToDisplay(wxSize columns_and_rows);
ListLayout FitListToDisplay(ListLayout layout);

// The range is widened to hold the value, so that a shared definition is not changed by opening it.
SpinCtrl* NewSpinCtrlFor(wxWindow* parent, int64_t min, int64_t max, int64_t value);

// Lists are shown sorted, but definitions are compared by their serialised text. Returns the items in their stored
// order unless the user has changed one of them.
template <class T>
std::vector<T> KeepOrderIfUnchanged(const std::vector<T>& initial, const std::vector<T>& current) {
    return std::ranges::is_permutation(initial, current) ? initial : current;
}

// A report list finds objects without a key by their address. These two convert to and from that form.
template <class T>
std::vector<std::shared_ptr<const T>> ToPointers(const std::vector<T>& values) {
    std::vector<std::shared_ptr<const T>> pointers;
    pointers.reserve(values.size());
    for (const T& value : values) pointers.push_back(std::make_shared<const T>(value));
    return pointers;
}

template <class T>
std::vector<T> ToValues(const std::vector<std::shared_ptr<const T>>& pointers) {
    std::vector<T> values;
    values.reserve(pointers.size());
    for (const auto& pointer : pointers) values.push_back(*pointer);
    return values;
}

std::string JoinSorted(std::vector<std::string> texts, std::string_view separator);

}  // namespace tarvel::client
