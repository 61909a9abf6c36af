#pragma once

#include "client/downloader/seeds/ImportContext.h"
#include "client/gui/widgets/controls/Buttons.h"
#include "client/gui/widgets/windows/GUIContext.h"

namespace tarvel::client {

// Buttons that hold an importer's options, show their summary as a tooltip, and edit them in a dialog:
//
//     new FileImportOptionsButton(this, context, importer->GetFileImportOptions(), true,
//                                 [importer](FileImportOptionsPtr options) { importer->SetFileImportOptions(options);
//                                 });
//
// The options are never null. The callback is called after an edit and also by SetValue, so an owner that switches
// between importers must switch before it sets the button. GUI thread only.
template <class Options>
class OptionsButton : public BetterButton {
public:
    using Value = std::shared_ptr<const Options>;
    using UpdateCallback = std::function<void(const Value&)>;

    const Value& GetValue() const { return value_; }
    void SetValue(Value value) {
        value_ = std::move(value);
        UpdateToolTip();
        if (on_update_) on_update_(value_);
    }

protected:
    OptionsButton(wxWindow* parent, std::string_view label, Value value, UpdateCallback on_update)
        : BetterButton(parent, label,
                       [this] {
                           if (Value edited = Edit()) SetValue(std::move(edited));
                       }),
          value_(std::move(value)),
          on_update_(std::move(on_update)) {}

    virtual Value Edit() = 0;  // null on cancel
    virtual void UpdateToolTip() = 0;

private:
    Value value_;
    const UpdateCallback on_update_;
};

class CheckerOptionsButton final : public OptionsButton<CheckerOptions> {
public:
    CheckerOptionsButton(wxWindow* parent, CheckerOptionsPtr options, UpdateCallback on_update = {});

private:
    Value Edit() override;
    void UpdateToolTip() override;
};

class FileImportOptionsButton final : public OptionsButton<FileImportOptions> {
public:
    FileImportOptionsButton(wxWindow* parent, GUIContext& context, FileImportOptionsPtr options,
                            bool show_downloader_options, UpdateCallback on_update = {});

private:
    Value Edit() override;
    void UpdateToolTip() override;

    GUIContext& context_;
    const bool show_downloader_options_;
};

// Its right-click menu copies, pastes and resets the options.
class TagImportOptionsButton final : public OptionsButton<TagImportOptions> {
public:
    TagImportOptionsButton(wxWindow* parent, GUIContext& context, TagImportOptionsPtr options,
                           bool show_downloader_options, UpdateCallback on_update = {},
                           bool allow_default_selection = false);

    void ShowMenu();

private:
    Value Edit() override;
    void UpdateToolTip() override;
    void Paste();
    void SetToDefault();

    GUIContext& context_;
    const bool show_downloader_options_;
    const bool allow_default_selection_;
};

// The options whose serialised form is in the clipboard. If there are none, it tells the user and returns null.
TagImportOptionsPtr PasteTagImportOptions(wxWindow* parent);

}  // namespace tarvel::client
