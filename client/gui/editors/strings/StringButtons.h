#pragma once

#include <functional>
#include <optional>
#include <string>

#include "client/downloader/parsing/StringConverter.h"
#include "client/downloader/parsing/StringMatch.h"
#include "client/gui/widgets/controls/Buttons.h"

// Buttons that hold a string converter or a string match, and edit it in a dialog. GUI thread only.

namespace tarvel::client {

// Queued on a StringConverterButton after its editor has closed, by OK or by cancel.
wxDECLARE_EVENT(EVT_STRING_CONVERTER, wxCommandEvent);

class StringConverterButton : public BetterButton {
public:
    StringConverterButton(wxWindow* parent, StringConverter converter);

    const StringConverter& GetValue() const { return converter_; }
    void SetValue(StringConverter converter);
    // The editor opens with this example in place of the converter's own.
    void SetExampleString(std::string example) { example_string_override_ = std::move(example); }
    void OnChange(std::function<void()> callback);  // binds EVT_STRING_CONVERTER

private:
    void Edit();

    StringConverter converter_;
    std::optional<std::string> example_string_override_;
};

class StringMatchButton : public BetterButton {
public:
    StringMatchButton(wxWindow* parent, StringMatch match);

    const StringMatch& GetValue() const { return match_; }
    void SetValue(StringMatch match);
    void OnChange(std::function<void()> callback) { on_change_ = std::move(callback); }  // after the user's edit

private:
    void Edit();

    StringMatch match_;
    std::function<void()> on_change_;
};

}  // namespace tarvel::client
