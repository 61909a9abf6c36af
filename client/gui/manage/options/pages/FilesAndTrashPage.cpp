#include "client/gui/manage/options/pages/Pages.h"
#include "client/gui/widgets/lists/EditableListBoxes.h"
#include "client/gui/widgets/questions/Questions.h"
#include "foundation/runtime/system/Paths.h"

namespace tarvel::client {
namespace {

wxWindow* MakeExportPathControl(OptionGroup page) {
    const std::string stored = page.legacy().export_path.value_or("");
    auto* path = new PathCtrl(page.window(), PathRequest::Kind::FOLDER,
                              stored.empty() ? std::filesystem::path() : ConvertPortablePathToAbsPath(stored));
    page.OnCommit([path](LegacyOptions& legacy) {
        legacy.export_path.reset();
        if (!path->GetValue().empty()) legacy.export_path = ConvertAbsPathToPortablePath(path->GetValue());
    });
    return path;
}

void AddDeletionReasons(OptionGroup box) {
    CheckBox* use_dialog = WithToolTip(box.Tick("use_advanced_file_deletion_dialog"),
                                       "The client will show a fuller deletion dialog, in which you can set a reason "
                                       "and make clean deletes that leave no deletion record.");
    box.Rows({{"Use the advanced file deletion dialog: ", use_dialog}});

    const auto edit = [parent = box.window()](const std::string& reason) {
        return EnterText(parent, "enter the reason", {.default_text = reason});
    };
    auto* reasons = new QueueListBox<std::string>(
        box.window(), 5, std::identity{}, [edit] { return edit("I do not like the file."); }, edit);
    reasons->AddDatas(box.options().GetStringList("advanced_file_deletion_reasons"));
    box.Bind(reasons, [](ClientOptions& options, auto value) {
        options.SetStringList("advanced_file_deletion_reasons", value);
    });
    box.Add(Grow(reasons));

    const auto enable = [=] { reasons->Enable(use_dialog->GetValue()); };
    use_dialog->OnChange(enable);
    enable();
}

}  // namespace

void FillFilesAndTrashPage(OptionGroup page) {
    page.Rows({
        {"Confirm sending files to trash: ", page.Tick(&LegacyOptions::confirm_trash)},
        {"Confirm sending more than one file to archive or inbox: ", page.Tick(&LegacyOptions::confirm_archive)},
        {"Wait 15s after computer resume before accessing files: ",
         WithToolTip(
             page.Tick("file_system_waits_on_wakeup"),
             "This helps when your files are on network storage that needs a few seconds after the computer resumes.")},
        {"When deleting files or folders, send them to the OS's recycle bin: ",
         page.Tick(&LegacyOptions::delete_to_recycle_bin)},
        {"Remove files from view when they are filtered: ", page.Tick(&LegacyOptions::remove_filtered_files)},
        {"Remove files from view when they are sent to the trash: ", page.Tick(&LegacyOptions::remove_trashed_files)},
        {"Number of hours a file can be in the trash before being deleted: ",
         page.NoneableSpin(&LegacyOptions::trash_max_age, {.none_phrase = "no age limit", .max = 8640})},
        {"Maximum size of trash (MB): ",
         page.NoneableSpin(&LegacyOptions::trash_max_size, {.none_phrase = "no size limit", .max = 20480})},
        {"Default export directory: ", MakeExportPathControl(page)},
    });
    page.Note(
        "If you set the default export directory blank, the client will use 'tarvel_export' under the current user's "
        "home directory.",
        860);
    AddDeletionReasons(page.GrowingBox("advanced file deletion and custom reasons"));
}

}  // namespace tarvel::client
