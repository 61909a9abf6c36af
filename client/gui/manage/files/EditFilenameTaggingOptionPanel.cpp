#include "client/gui/manage/files/EditFilenameTaggingOptionPanel.h"

#include "client/downloader/seeds/ImportContext.h"
#include "client/gui/manage/files/FilenameTaggingOptionsPanel.h"
#include "client/gui/widgets/controls/Kit.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

EditFilenameTaggingOptionPanel::EditFilenameTaggingOptionPanel(wxWindow* parent, GUIContext& context,
                                                               ServiceKey service_key,
                                                               const FilenameTaggingOptions& options)
    : EditPanel(parent), service_key_(std::move(service_key)) {
    example_path_ = new TextCtrl(this, "enter example path here");
    example_path_->OnChange([this] { ScheduleRefresh(); });
    example_tags_ = new TextCtrl(this);
    example_tags_->Disable();
    editor_ = new FilenameTaggingOptionsPanel(this, context, service_key_, [this] { ScheduleRefresh(); }, options);
    SetSizer(Column({example_path_, example_tags_, Grow(editor_)}));
    SetFocusLater(example_path_);
}

FilenameTaggingOptions EditFilenameTaggingOptionPanel::GetValue() {
    return editor_->GetFilenameTaggingOptions();
}

void EditFilenameTaggingOptionPanel::ScheduleRefresh() {
    tasks_.CancelAll();
    tasks_.CallLater(0.5, "refresh example tags", [this] { RefreshExample(); });
}

void EditFilenameTaggingOptionPanel::RefreshExample() {
    tasks_.Run(
        "parse example tags",
        [options = GetValue(), service_key = service_key_, path = example_path_->GetText()] {
            return ToPreview(options.GetTags(service_key, path, GetImportContext().tag_rules));
        },
        [this](const std::string& text) { example_tags_->SetText(text); },
        {.on_error = [this](const std::exception_ptr&) { example_tags_->SetText("could not parse"); }});
}

}  // namespace tarvel::client
