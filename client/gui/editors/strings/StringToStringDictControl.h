#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "client/downloader/parsing/TextMap.h"
#include "client/gui/widgets/lists/BetterListCtrlPanel.h"

namespace tarvel::client {

struct StringDictOptions {
    int min_height = 10;  // in rows
    std::string key_name = "key";
    std::string value_name = "value";
    bool allow_add_delete = true;
    bool edit_keys = true;
};

// A list in which the user edits a map of strings. GUI thread only.
class StringToStringDictControl : public BetterListCtrlPanel {
public:
    StringToStringDictControl(wxWindow* parent, TextMap initial, StringDictOptions options = {});

    // Keys of the initial map keep their order, so that an unchanged definition serialises as before.
    TextMap GetValue() const;

private:
    // Asks for the key and then the value, starting from `entry` if there is one.
    std::optional<TextMap::Entry> AskForEntry(const std::optional<TextMap::Entry>& entry);

    const TextMap initial_;
    const StringDictOptions options_;
    BetterListCtrl<TextMap::Entry, &TextMap::Entry::first>* list_;
};

// Holds a map of strings, and edits it in a dialog.
class StringToStringDictButton : public BetterButton {
public:
    StringToStringDictButton(wxWindow* parent, std::string_view label);

    const TextMap& GetValue() const { return value_; }
    void SetValue(TextMap value) { value_ = std::move(value); }

private:
    void Edit();

    TextMap value_;
};

}  // namespace tarvel::client
