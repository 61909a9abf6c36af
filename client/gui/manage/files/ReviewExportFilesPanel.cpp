#include "client/gui/manage/files/ReviewExportFilesPanel.h"

#include <fmt/format.h>

#include "client/controller/GUIThread.h"
#include "client/core/options/ClientOptions.h"
#include "client/core/options/LegacyOptions.h"
#include "client/core/services/ServicesManager.h"
#include "client/downloader/importers/ImportFolder.h"
#include "client/downloader/seeds/ImportContext.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/controls/ThreadToGUIUpdater.h"
#include "client/gui/widgets/lists/ListLayouts.h"
#include "client/gui/widgets/questions/EditChooseMultiple.h"
#include "client/gui/widgets/questions/Questions.h"
#include "client/gui/widgets/tags/ListBoxTagsSelection.h"
#include "client/gui/widgets/tags/StaticBoxSorterForListBoxTags.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Print.h"
#include "foundation/base/text/Text.h"
#include "foundation/runtime/system/Launching.h"
#include "foundation/runtime/threads/SchedulableJob.h"

namespace tarvel::client {

namespace {

constexpr char DELETE_WARNING[] = "THE FILES WILL BE DELETED FROM THE CLIENT AFTERWARDS";

}  // namespace

ReviewExportFilesPanel::ReviewExportFilesPanel(wxWindow* parent, GUIContext& context,
                                               const std::vector<MediaResultPtr>& files, bool export_and_close)
    : ReviewPanel(parent),
      context_(context),
      txt_service_keys_(context.services().FilterValidServiceKeys(
          context.options().GetKeyList("default_neighbouring_txt_tag_service_keys"))) {
    wxWindow* tags_box = MakeTagsBox();
    ListLayout layout = list_layout::export_files;
    // The export button must fit on a small display, also with large texts.
    const wxSize display = GetDisplaySize(this);
    layout.rows = std::clamp(display.y / GetCharHeight() - 27, 6, layout.rows);
    layout.stretch_width = std::min(layout.stretch_width, display.x / GetCharWidth() * 3 / 8);
    list_ = new BetterListCtrl<size_t>(this, layout, [this](size_t index) {
        const auto number = static_cast<int64_t>(index) + 1;
        return ListRow{
            {ToHumanInt(number), number}, mime_string_lookup[rows_[index].media->GetMime()], rows_[index].path_text};
    });
    list_->UseSimpleDelete();
    SetSizer(Column({Grow(Row({{tags_box, FLAGS_EXPAND_PERPENDICULAR}, Grow(list_)})), MakePathBox(),
                     MakeFilenamesBox(), MakeOptionRows()}));

    std::vector<size_t> indices;
    for (const MediaResultPtr& file : files) {
        indices.push_back(rows_.size());
        rows_.push_back({std::make_shared<MediaSingleton>(file)});
    }
    list_->AddDatas(indices);
    list_->OnSelectionChanged([this] { RefreshTags(); });
    RefreshPaths();
    RefreshTags();
    ShowTxtServices();

    SetFocusLater(export_button_);
    if (export_and_close) tasks_.Post([this] { Export(true); });
}

wxWindow* ReviewExportFilesPanel::MakeTagsBox() {
    tags_box_ = new StaticBoxSorterForListBoxTags(this, context_, "files' tags");
    auto* tags = new ListBoxTagsSelection(tags_box_, context_, true, true);
    tags->SetMinSize(FromDIP(wxSize(220, 300)));
    tags_box_->SetTagsBox(tags);
    return tags_box_;
}

wxWindow* ReviewExportFilesPanel::MakePathBox() {
    auto* box = new StaticBox(this, "export path");
    folder_ = new PathCtrl(box, PathRequest::Kind::FOLDER, GetExportPath(*context_.legacy_options().Load()));
    folder_->OnChange([this] { ScheduleRefresh(); });
    box->Add(Row({Grow(folder_), new BetterButton(box, "open this location", [this] { OpenLocation(); })}));
    return box;
}

wxWindow* ReviewExportFilesPanel::MakeFilenamesBox() {
    auto* box = new StaticBox(this, "filenames");
    phrase_ = new TextCtrl(box, context_.options().GetString("export_phrase"));
    phrase_->OnEnter([this] { RefreshPaths(); });
    box->Add(Row(
        {Grow(phrase_), new BetterButton(box, "update", [this] { RefreshPaths(); }), new ExportPatternButton(box)}));
    return box;
}

wxSizer* ReviewExportFilesPanel::MakeOptionRows() {
    const ClientOptions& options = context_.options();
    delete_afterwards_ = WithColour(
        new CheckBox(this, "delete files from client after export?", options.GetBoolean("delete_files_after_export")),
        COLOUR_RED);
    delete_afterwards_->OnChange([this] { DeleteBoxChanged(); });
    symlinks_ = WithColour(new CheckBox(this, "EXPERIMENTAL: export symlinks"), COLOUR_RED);
    symlinks_->Show(options.GetBoolean("advanced_mode"));

    export_txt_files_ =
        WithToolTip(new CheckBox(this, "export tags to .txt files?", !txt_service_keys_.empty()),
                    "This will export all the files' tags, newline separated, into .txts beside the files themselves.");
    export_txt_files_->OnChange([this] { TxtBoxChanged(); });
    txt_services_button_ = new BetterButton(this, "set .txt services", [this] { ChooseTxtServices(); });
    export_button_ = WithColour(new BetterButton(this, "export", [this] { Export(false); }), COLOUR_GREEN);

    return Column({Row({delete_afterwards_, Gap(), symlinks_}),
                   Row({export_txt_files_, txt_services_button_, Stretch(), export_button_})});
}

void ReviewExportFilesPanel::RefreshTags() {
    std::vector<size_t> indices = list_->HasSelected() ? list_->GetSelected() : list_->GetData();
    if (indices == indices_of_shown_tags_) return;
    indices_of_shown_tags_ = std::move(indices);
    std::vector<MediaPtr> media;
    for (size_t index : indices_of_shown_tags_) media.push_back(rows_[index].media);
    tags_box_->SetTagsByMedia(std::move(media));
}

// Each letter of a typed folder changes the names of all files, which takes long for many.
void ReviewExportFilesPanel::ScheduleRefresh() {
    if (refresh_) refresh_->Cancel();
    refresh_ = tasks_.CallLater(0.3, "refresh export paths", [this] { RefreshPaths(); });
}

void ReviewExportFilesPanel::RefreshPaths() {
    const std::filesystem::path folder = folder_->GetValue();
    const std::string phrase = phrase_->GetText();
    context_.options().SetString("export_phrase", phrase);

    paths_.reset();
    try {
        if (folder.empty()) throw VetoException("You must enter a folder path to export to!");
        paths_.emplace(folder, phrase, ManualExport::MAX_FILE_NAME_BYTES);
    } catch (const std::exception& error) {
        paths_error_ = error.what();
    }

    // The numbers of equal names follow the order of the files, however the list is sorted. A file that has its number
    // keeps it until it gets another name, as it may have been exported already.
    std::vector<size_t> indices = list_->GetData();
    std::ranges::sort(indices);
    std::vector<size_t> changed;
    for (size_t index : indices) {
        FileRow& row = rows_[index];
        std::filesystem::path plain_path;
        std::string error_text = paths_error_;
        try {
            if (paths_) plain_path = paths_->GetPlainPath(*row.media->GetMediaResult());
        } catch (const std::exception& error) {
            error_text = error.what();
        }
        if (!plain_path.empty() && plain_path == row.plain_path) {
            paths_->Take(row.destination);
        } else {
            row = {row.media, plain_path, {}, error_text};
            changed.push_back(index);
        }
    }
    for (size_t index : changed) {
        FileRow& row = rows_[index];
        if (row.plain_path.empty()) continue;
        row.destination =
            paths_->Take(row.plain_path) ? row.plain_path : paths_->TakeFreePath(*row.media->GetMediaResult());
        const char* warning = paths_->IsInFolder(row.destination) ? "" : "INVALID, above destination directory: ";
        row.path_text = warning + row.destination.string();
    }
    list_->UpdateDatas(changed);
}

void ReviewExportFilesPanel::OpenLocation() {
    if (const std::filesystem::path folder = folder_->GetValue(); !folder.empty()) LaunchDirectory(folder);
}

// ---- options

void ReviewExportFilesPanel::DeleteBoxChanged() {
    context_.options().SetBoolean("delete_files_after_export", delete_afterwards_->GetValue());
    if (delete_afterwards_->GetValue()) symlinks_->SetValue(false);
}

void ReviewExportFilesPanel::TxtBoxChanged() {
    if (export_txt_files_->GetValue()) {
        ChooseTxtServices();
    } else {
        SetTxtServices({});
    }
}

void ReviewExportFilesPanel::ChooseTxtServices() {
    std::vector<CheckChoice<ServiceKey>> choices;
    for (const KnownService& service :
         context_.services().GetKnownServices({TAG_SERVICES.begin(), TAG_SERVICES.end()})) {
        choices.push_back({service.name, service.key, Contains(txt_service_keys_, service.key)});
    }
    const auto token = tasks_.token();
    const auto chosen = ChooseMultiple(this, "select tag services", std::move(choices));
    if (!token.expired()) SetTxtServices(chosen.value_or(txt_service_keys_));
}

void ReviewExportFilesPanel::SetTxtServices(std::vector<ServiceKey> service_keys) {
    txt_service_keys_ = std::move(service_keys);
    context_.options().SetKeyList("default_neighbouring_txt_tag_service_keys", txt_service_keys_);
    ShowTxtServices();
}

void ReviewExportFilesPanel::ShowTxtServices() {
    std::vector<std::string> names;
    for (const ServiceKey& service_key : txt_service_keys_) {
        if (auto service = context_.services().FindKnownService(service_key)) names.push_back(service->name);
    }
    export_txt_files_->SetValue(!names.empty());
    txt_services_button_->Enable(!names.empty());
    SetToolTipText(txt_services_button_, names.empty() ? "No services set." : JoinTexts(names, ", "));
}

// ---- exporting

void ReviewExportFilesPanel::Export(bool close_afterwards) {
    const auto token = tasks_.token();
    const bool deleting = delete_afterwards_->GetValue();
    if (close_afterwards || deleting) {
        std::vector<std::string> paragraphs;
        if (close_afterwards) paragraphs.emplace_back("Export as shown?");
        if (deleting) paragraphs.emplace_back(DELETE_WARNING);
        const bool confirmed = Confirm(this, JoinTexts(paragraphs, "\n\n"), {.focus_no = deleting});
        if (token.expired()) return;
        if (!confirmed) {
            if (close_afterwards) OKParent();
            return;
        }
    }

    RefreshPaths();
    if (!paths_) return ShowMessageBox(this, paths_error_);
    context_.options().SetString("export_phrase", phrase_->GetText());

    export_button_->Disable();
    const ThreadToGUIUpdater<std::string> progress(this,
                                                   [this](const std::string& text) { export_button_->SetText(text); });
    tasks_.Run(
        "export files",
        [this, &context = context_, job = PrepareExport(), progress, token, poster = tasks_.GetPoster()]() mutable {
            const auto may_replace = [&](const std::set<std::filesystem::path>& files) {
                std::optional<bool> answer = false;  // an export that has begun goes on without its window
                try {
                    answer =
                        context.gui_thread().CallBlocking(token, [this, files] { return AskWhetherToReplace(files); });
                } catch (const WXDeadWindowException&) {
                }
                if (!answer) throw VetoException();
                return *answer;
            };
            auto failure = job.Run({context.db(), context.files(), context.options(), GetImportContext().tag_rules},
                                   may_replace, [&](const std::string& text) { progress.Update(text); });
            if (failure && poster.IsWindowGone()) ShowText(*failure);
            return failure;
        },
        [this, close_afterwards](const std::optional<std::string>& failure) { ExportEnded(failure, close_afterwards); },
        {.on_error = [this](const std::exception_ptr& error) { ExportEnded(DescribeError(error).text, false); }});
}

std::optional<bool> ReviewExportFilesPanel::AskWhetherToReplace(const std::set<std::filesystem::path>& files) {
    const auto token = tasks_.token();
    const std::string first = files.begin()->string();
    const std::string question = files.size() == 1
                                     ? fmt::format("\"{}\" already exists, with other content.", first)
                                     : fmt::format("{} files already exist there with other content, such as \"{}\".",
                                                   ToHumanInt(std::ssize(files)), first);
    const int answer = GetYesNo(
        this, question, {.title = "Replace files?", .yes_label = "replace", .no_label = "keep both", .focus_no = true});
    if (answer == wxID_CANCEL && !token.expired()) return std::nullopt;
    return answer == wxID_YES;
}

ManualExport ReviewExportFilesPanel::PrepareExport() {
    ManualExport job{.paths = *paths_,
                     .txt_tag_service_keys = txt_service_keys_,
                     .symlinks = symlinks_->GetValue(),
                     .delete_afterwards = delete_afterwards_->GetValue()};
    for (size_t index : list_->GetData()) {
        job.files.push_back({index, rows_[index].media->GetMediaResult(), rows_[index].destination});
    }
    return job;
}

void ReviewExportFilesPanel::ExportEnded(const std::optional<std::string>& failure, bool close_afterwards) {
    const bool cancelled = failure && failure->empty();
    export_button_->SetText(cancelled ? "cancelled" : failure ? "failed!" : "done!");
    tasks_.CallLater(1, "reset the export button", [this] {
        export_button_->SetText("export");
        export_button_->Enable();
    });
    if (cancelled) return;
    if (failure) {
        ShowMessageBox(this, *failure);
    } else if (close_afterwards) {
        OKParent();
    }
}

}  // namespace tarvel::client
