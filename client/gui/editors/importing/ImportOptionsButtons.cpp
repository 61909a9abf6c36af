#include "client/gui/editors/importing/ImportOptionsButtons.h"

#include "client/core/import_options/CheckerOptions.h"
#include "client/core/import_options/FileImportOptions.h"
#include "client/core/import_options/TagImportOptions.h"
#include "client/core/services/ServicesManager.h"
#include "client/gui/editors/importing/EditFileImportOptions.h"
#include "client/gui/editors/importing/EditTagImportOptionsPanel.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/inputs/EditCheckerOptions.h"
#include "client/gui/widgets/windows/MenuKey.h"
#include "foundation/base/text/Print.h"

namespace tarvel::client {

CheckerOptionsButton::CheckerOptionsButton(wxWindow* parent, CheckerOptionsPtr options, UpdateCallback on_update)
    : OptionsButton(parent, "checker options", std::move(options), std::move(on_update)) {
    UpdateToolTip();
}

CheckerOptionsPtr CheckerOptionsButton::Edit() {
    auto edited = EditInDialog<EditCheckerOptions>(this, "edit checker options", *GetValue());
    return edited ? std::make_shared<CheckerOptions>(*edited) : nullptr;
}

void CheckerOptionsButton::UpdateToolTip() {
    SetToolTipText(this, GetValue()->GetSummary());
}

FileImportOptionsButton::FileImportOptionsButton(wxWindow* parent, GUIContext& context, FileImportOptionsPtr options,
                                                 bool show_downloader_options, UpdateCallback on_update)
    : OptionsButton(parent, "file import options", std::move(options), std::move(on_update)),
      context_(context),
      show_downloader_options_(show_downloader_options) {
    UpdateToolTip();
}

FileImportOptionsPtr FileImportOptionsButton::Edit() {
    return EditInDialog<EditFileImportOptions>(this, "edit file import options", context_, *GetValue(),
                                               show_downloader_options_)
        .value_or(nullptr);
}

void FileImportOptionsButton::UpdateToolTip() {
    SetToolTipText(this, GetValue()->GetSummary());
}

TagImportOptionsButton::TagImportOptionsButton(wxWindow* parent, GUIContext& context, TagImportOptionsPtr options,
                                               bool show_downloader_options, UpdateCallback on_update,
                                               bool allow_default_selection)
    : OptionsButton(parent, "tag import options", std::move(options), std::move(on_update)),
      context_(context),
      show_downloader_options_(show_downloader_options),
      allow_default_selection_(allow_default_selection) {
    UpdateToolTip();
    OpenMenuByRightClickOrKey(this, [this] { ShowMenu(); });
}

TagImportOptionsPtr TagImportOptionsButton::Edit() {
    return EditInDialog<EditTagImportOptionsPanel>(this, "edit tag import options", context_, *GetValue(),
                                                   show_downloader_options_, allow_default_selection_)
        .value_or(nullptr);
}

void TagImportOptionsButton::UpdateToolTip() {
    SetToolTipText(this, GetValue()->GetSummary(show_downloader_options_, context_.services()));
}

void TagImportOptionsButton::ShowMenu() {
    wxMenu* menu = CreateMenu();
    AppendMenuItem(menu, "copy to clipboard", "Serialise this tag import options and copy it to clipboard.",
                   [this] { ToClipboard(GetValue()->DumpToString()); });
    AppendSeparator(menu);
    AppendMenuItem(menu, "paste from clipboard", "Try to import serialised tag import options from the clipboard.",
                   [this] { Paste(); });
    if (!GetValue()->is_default) {
        AppendSeparator(menu);
        AppendMenuItem(menu, "set to default", "Set this tag import options to defer to the defaults.",
                       [this] { SetToDefault(); });
    }
    ShowPopupMenu(this, menu);
}

void TagImportOptionsButton::Paste() {
    if (TagImportOptionsPtr pasted = PasteTagImportOptions(this)) SetValue(std::move(pasted));
}

void TagImportOptionsButton::SetToDefault() {
    auto options = std::make_shared<TagImportOptions>(*GetValue());
    options->is_default = true;
    SetValue(std::move(options));
}

TagImportOptionsPtr PasteTagImportOptions(wxWindow* parent) {
    std::string text;
    try {
        text = GetClipboardText();
    } catch (const DataMissing& error) {
        ShowMessageBox(parent, error.what());
        return nullptr;
    }
    try {
        return CreateFromString<TagImportOptions>(text);
    } catch (const std::exception&) {
        ShowException();
        ShowMessageBox(parent, "I could not understand what was in the clipboard");
        return nullptr;
    }
}

}  // namespace tarvel::client
