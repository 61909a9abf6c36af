#include "client/gui/manage/files/ReviewFileMaintenance.h"

#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/lists/BetterListCtrlPanel.h"
#include "client/gui/widgets/lists/ListLayouts.h"
#include "client/gui/widgets/questions/Questions.h"
#include "client/gui/widgets/tags/AutoCompleteDropdownTagsRead.h"
#include "client/gui/widgets/tags/ListBoxTagsActiveSearchPredicates.h"
#include "client/media/db_actions/SearchActions.h"
#include "client/media/maintenance/FileMaintenanceJobTypes.h"
#include "client/media/maintenance/FilesMaintenanceManager.h"
#include "client/media/search/FileSearchContext.h"
#include "client/media/store/FileStoreTopics.h"
#include "foundation/base/model/Keys.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/runtime/database/TarvelDB.h"
#include "foundation/runtime/threads/Workers.h"

namespace tarvel::client {
namespace {

constexpr size_t MAX_FILES_WITHOUT_QUESTION = 1000;

}  // namespace

ReviewFileMaintenance::ReviewFileMaintenance(wxWindow* parent, GUIContext& context)
    : ReviewPanel(parent), context_(context) {
    auto* notebook = new BetterNotebook(this);
    notebook->AppendPage(MakeScheduledWorkPage(notebook), "scheduled work", true);
    notebook->AppendPage(MakeNewWorkPage(notebook), "add new work");
    SetSizer(Column({Grow(notebook)}));

    tasks_.Subscribe(topic::notify_files_maintenance_done, [this] { RefreshWorkDue(); });
    RefreshWorkDue();
}

// ---- scheduled work

wxWindow* ReviewFileMaintenance::MakeScheduledWorkPage(wxWindow* parent) {
    auto* panel = new BetterListCtrlPanel(parent);
    jobs_ = panel->MakeList<JobCount, &JobCount::first>(list_layout::file_maintenance_jobs, [](const JobCount& job) {
        return ListRow{regen_file_enum_to_str_lookup[job.first], {ToHumanInt(job.second), job.second}};
    });
    panel->AddButton("clear", [this] { ClearSelectedWork(); }, Enabled::ON_SELECTION);
    panel->AddButton("do work", [this] { DoWork(GetSelectedJobTypes()); }, Enabled::ON_SELECTION);
    panel->AddButton("do all work", [this] { DoWork({}); }, [this] { return jobs_->GetCount() > 0; });
    panel->AddButton("refresh", [this] { RefreshWorkDue(); });
    return panel;
}

void ReviewFileMaintenance::RefreshWorkDue() {
    tasks_.Run(
        "count file maintenance jobs",
        [&db = context_.db()] { return db.Read(action::file_maintenance_get_job_counts); },
        [this](const auto& counts) { jobs_->SetData(std::vector<JobCount>(counts.begin(), counts.end())); });
}

std::vector<FileMaintenanceJobType> ReviewFileMaintenance::GetSelectedJobTypes() const {
    std::vector<FileMaintenanceJobType> job_types;
    for (const auto& [job_type, count] : jobs_->GetSelected()) job_types.push_back(job_type);
    return job_types;
}

void ReviewFileMaintenance::ClearSelectedWork() {
    const auto job_types = GetSelectedJobTypes();
    if (!Confirm(this, "Clear all the selected scheduled work?", {.focus_no = true})) return;
    tasks_.Run(
        "clear file maintenance jobs",
        [&manager = context_.files_maintenance(), job_types] {
            for (FileMaintenanceJobType job_type : job_types) manager.CancelJobs(job_type);
        },
        [this] { RefreshWorkDue(); });
}

void ReviewFileMaintenance::DoWork(std::vector<FileMaintenanceJobType> job_types) {
    context_.workers().CallToThread("force file maintenance", [&manager = context_.files_maintenance(), job_types] {
        manager.ForceMaintenance(job_types);
    });
}

// ---- new work

wxWindow* ReviewFileMaintenance::MakeNewWorkPage(wxWindow* parent) {
    auto* page = new wxPanel(parent);
    auto* text = WrappedText(page,
                             "First, select which files you wish to queue up for the job using a normal search. Hit "
                             "'run this search' to select those files.\nThen select the job type and click 'add job'.",
                             860);
    wxWindow* search_box = MakeSearchBox(page);

    auto* special_box = new StaticBox(page, "select special files");
    update_files_button_ = new BetterButton(special_box, "all repository update files", [this] {
        SelectFiles(std::make_shared<FileSearchContext>(LOCAL_UPDATE_SERVICE_KEY), update_files_button_, nullptr);
    });
    special_box->Add(update_files_button_, FLAGS_SMALL_INDENT);

    page->SetSizer(Column({text, Grow(search_box), special_box, MakeAddJobBox(page)}));
    return page;
}

wxWindow* ReviewFileMaintenance::MakeSearchBox(wxWindow* parent) {
    auto* box = new StaticBox(parent, "select files by search");
    const Bytes page_key = GenerateKey();
    auto* predicates = new ListBoxTagsActiveSearchPredicates(box, context_, page_key);
    auto* input = new AutoCompleteDropdownTagsRead(box, context_, page_key, FileSearchContext(LOCAL_FILE_SERVICE_KEY),
                                                   {.searches_by_itself = false, .allow_all_known_files = false});
    auto* status = new BetterStaticText(box, "no results yet");
    search_button_ = new BetterButton(box, "run this search", [=, this] {
        SelectFiles(input->GetFileSearchContext(predicates->GetPredicates()), search_button_, status);
    });
    box->Add({Grow(Row({Grow(predicates), Grow(input)})), ButtonRow({status, search_button_})});
    return box;
}

wxWindow* ReviewFileMaintenance::MakeAddJobBox(wxWindow* parent) {
    auto* box = new StaticBox(parent, "add job");
    selection_text_ = new BetterStaticText(box, "no files selected yet");
    job_type_ = new BetterChoice<FileMaintenanceJobType>(box);
    for (FileMaintenanceJobType job_type : ALL_REGEN_JOBS_IN_PREFERRED_ORDER)
        job_type_->Append(regen_file_enum_to_str_lookup[job_type], job_type);
    auto* describe = new BetterButton(box, "see description", [this] { SeeDescription(); });
    add_button_ = new BetterButton(box, "add job", [this] { AddJob(); });
    add_button_->Disable();
    box->Add(Row({selection_text_, Grow(job_type_), describe, add_button_}));
    return box;
}

void ReviewFileMaintenance::SelectFiles(std::shared_ptr<FileSearchContext> search, wxWindow* button,
                                        BetterStaticText* status) {
    if (status) status->SetText("loading…");
    tasks_.Run(
        "find files for maintenance",
        [&db = context_.db(), search] {
            FileQuery query;
            query.context = search;
            query.apply_implicit_limit = false;  // that limit keeps a random sample
            return db.Read(action::file_query_ids, query);
        },
        [this, status](std::vector<HashId> hash_ids) {
            hash_ids_ = std::move(hash_ids);
            const std::string count = ToHumanCount(std::ssize(hash_ids_), "file");
            if (status) status->SetText(fmt::format("{} found", count));
            selection_text_->SetText(fmt::format("{} selected", count));
            add_button_->Enable(!hash_ids_.empty());
        },
        {.disable = {button}, .finally = [status] {
             if (status) status->SetText("no results yet");
         }});
}

void ReviewFileMaintenance::SeeDescription() {
    const FileMaintenanceJobType job_type = job_type_->GetValue();
    ShowMessageBox(this, fmt::format("{}\n\nThis job has weight {}, where a normalised unit of file work has value {}.",
                                     regen_file_enum_to_description_lookup[job_type],
                                     ToHumanInt(GetJobWeight(job_type)), ToHumanInt(NORMALISED_BIG_JOB_WEIGHT)));
}

void ReviewFileMaintenance::AddJob() {
    const FileMaintenanceJobType job_type = job_type_->GetValue();
    const std::vector<HashId> hash_ids = hash_ids_;
    if (hash_ids.size() > MAX_FILES_WITHOUT_QUESTION &&
        !Confirm(this,
                 fmt::format("Are you sure you want to schedule \"{}\" on {} files?",
                             regen_file_enum_to_str_lookup[job_type], ToHumanInt(std::ssize(hash_ids))),
                 {.yes_label = "do it", .no_label = "forget it"})) {
        return;
    }
    tasks_.Run(
        "schedule file maintenance",
        [&manager = context_.files_maintenance(), hash_ids, job_type] {
            manager.ScheduleJobHashIds(hash_ids, job_type);
        },
        [this] {
            RefreshWorkDue();
            ShowMessageBox(this, "Jobs added!");
        },
        {.disable = {add_button_}});
}

}  // namespace tarvel::client
