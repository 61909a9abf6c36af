#include "client/gui/shell/SessionKeeper.h"

#include <fmt/format.h>

#include "client/controller/Controller.h"
#include "client/controller/sessions/SessionStore.h"
#include "client/gui/pages/notebook/NotebookSessions.h"
#include "client/gui/pages/notebook/Page.h"
#include "client/gui/pages/notebook/PagesNotebook.h"
#include "client/gui/widgets/questions/Questions.h"
#include "client/media/lists/PageTopics.h"
#include "foundation/base/Collections.h"
#include "foundation/base/ReportErrors.h"
#include "foundation/runtime/system/Machine.h"
#include "foundation/runtime/system/Paths.h"

namespace tarvel::client {

namespace {

// The page that PagesNotebook::PresentImportedFilesToPage would choose, or null.
PageTuple* FindPage(PageTuples& tuples, const std::string& name) {
    for (PageTuple& tuple : tuples) {
        if (tuple.IsPageOfPages()) {
            if (PageTuple* page = FindPage(tuple.pages, name)) return page;
        } else if (tuple.management_controller->GetPageName() == name) {
            return &tuple;
        }
    }
    return nullptr;
}

}  // namespace

SessionKeeper::SessionKeeper(PagesNotebook& top_notebook, GetWaitingPages get_waiting_pages)
    : notebook_(top_notebook),
      context_(top_notebook.shared().context),
      get_waiting_pages_(std::move(get_waiting_pages)) {}

void SessionKeeper::InitialiseSession(bool last_shutdown_was_bad) {
    notebook_.tasks().Run(
        "read the names of sessions", [sessions = notebook_.shared().sessions] { sessions->RefreshCatalogue(); },
        [=, this] {
            if (!last_shutdown_was_bad) return OpenDefaultSession(false);
            // The question is centred on the main window, which the window manager has yet to maximise.
            notebook_.tasks().CallLater(0.5, "ask which session to open", [this] { OpenDefaultSession(true); });
        },
        {.on_error = [this](std::exception_ptr error) {
            ShowException(error);
            ContinueAfterFailedLoad();
        }});
}

void SessionKeeper::OpenDefaultSession(bool last_shutdown_was_bad) {
    const auto catalogue = notebook_.shared().sessions->GetCatalogue();
    std::string name = context_.legacy_options().Load()->default_gui_session;
    // A damaged database may have lost only one of the two copies that each exit stores.
    if (name == LAST_SESSION_NAME && !catalogue->names.contains(name)) name = EXIT_SESSION_NAME;
    bool load = name != BLANK_SESSION_NAME && catalogue->names.contains(name);
    if (load && last_shutdown_was_bad) {
        const auto alive = notebook_.tasks().token();
        const std::string question = fmt::format(
            "It looks like the last instance of the client did not shut down cleanly.\n\nWould you like to try loading "
            "your default session \"{}\", or just a blank page?\n\nThis will auto-choose to open your default session "
            "in 15 seconds.",
            name);
        load = GetYesNo(&notebook_, question,
                        {.title = "Previous shutdown was bad",
                         .yes_label = fmt::format("try to load \"{}\"", name),
                         .no_label = "just load a blank page",
                         .auto_yes_time = 15}) != wxID_NO;
        if (alive.expired()) return;
    }
    if (!load) {
        if (name == LAST_SESSION_NAME && last_shutdown_was_bad) KeepRefusedSession();
        return OpenBlankPage();
    }
    // A page that the user has opened meanwhile stays beside those of the session.
    OpenGUISession(notebook_, name, [this](bool was_read) { was_read ? FinishLoading() : ContinueAfterFailedLoad(); });
}

// The next saves of "last session" would soon push the old pages out of its backups.
void SessionKeeper::KeepRefusedSession() {
    notebook_.tasks().Run(
        "keep the old pages",
        [sessions = notebook_.shared().sessions] {
            sessions->PrepareSave(EXIT_SESSION_NAME,
                                  std::make_shared<const PageTuples>(sessions->Load(LAST_SESSION_NAME)))();
        },
        [] {
            ShowText(
                fmt::format("Your earlier pages are kept under pages > sessions, as \"{}\" and later among its "
                            "backups.",
                            EXIT_SESSION_NAME));
        });
}

void SessionKeeper::OpenBlankPage() {
    ReportErrors([this] { notebook_.NewPageQuery({LOCAL_FILE_SERVICE_KEY}, {.on_deepest_notebook = true}); });
    FinishLoading();
}

void SessionKeeper::ContinueAfterFailedLoad() {
    load_failed_ = true;
    ShowText("Earlier copies of your session can be opened under pages > sessions.");
    OpenBlankPage();
}

// The failure may have been a passing one, in which case the next start finds the session as it was.
bool SessionKeeper::HasPagesToSave() const {
    if (!load_failed_) return loaded_;
    const std::vector<Page*> pages = notebook_.GetMediaPages();
    return pages.size() > 1 || std::ranges::any_of(pages, [](const Page* page) {
               return page->IsImporter() || page->GetNumFileSummary().num_files > 0;
           });
}

void SessionKeeper::FinishLoading() {
    loaded_ = true;
    for (auto& callback : std::exchange(waiting_, {})) WhenLoaded(std::move(callback));
    ScheduleSave(GetSavePeriod());
}

void SessionKeeper::WhenLoaded(std::function<void()> callback) {
    if (loaded_) {
        notebook_.tasks().Post(std::move(callback));
    } else {
        waiting_.push_back(std::move(callback));
    }
}

double SessionKeeper::GetSavePeriod() const {
    return 60.0 * std::max<int64_t>(context_.options().GetInteger("last_session_save_period_minutes"), 1);
}

void SessionKeeper::ScheduleSave(double delay) {
    notebook_.tasks().CallLater(delay, "save the last session", [this] { SaveLastSession(); });
}

void SessionKeeper::SaveLastSession() {
    const auto options = context_.legacy_options().Load();
    // Without maintenance at idle times, the client never counts as idle.
    const bool must_be_idle =
        context_.options().GetBoolean("only_save_last_session_during_idle") && options->idle_normal;
    if (must_be_idle && !context_.controller().CurrentlyIdle()) return ScheduleSave(60);
    ScheduleSave(GetSavePeriod());
    if (options->default_gui_session != LAST_SESSION_NAME || !HasPagesToSave()) return;
    const auto& sessions = notebook_.shared().sessions;
    notebook_.tasks().Run("save the last session",
                          sessions->PrepareSave(LAST_SESSION_NAME, GetPages(WaitingPages::PREPARED)), [] {});
}

std::string SessionKeeper::GetExitObjection() const {
    constexpr uint64_t ROOM_FOR_SESSIONS = 100'000'000;  // bytes
    bool has_room = true;
    LogErrors([&] { has_room = GetFreeSpace(GetDatabaseFolder()) >= ROOM_FOR_SESSIONS; });
    if (has_room || !HasPagesToSave()) return "";
    return "The disk of the database is nearly full. Make room before you close the program, or your latest changes "
           "and pages may be lost.";
}

std::shared_ptr<const PageTuples> SessionKeeper::GetPages(WaitingPages waiting) const {
    auto tuples = std::make_shared<PageTuples>(notebook_.GetPageTuple().pages);
    for (const PageTuple& page : get_waiting_pages_(waiting)) {
        PageTuple* open = page.hashes.empty() ? nullptr : FindPage(*tuples, page.management_controller->GetPageName());
        if (open) {
            std::ranges::copy(page.hashes, std::back_inserter(open->hashes));
            open->hashes = DedupeList(open->hashes);
        } else {
            tuples->push_back(page);
        }
    }
    return tuples;
}

void SessionKeeper::SaveAtExit(Controller& controller) {
    if (!HasPagesToSave()) return;
    const auto tuples = GetPages(WaitingPages::ALL);
    for (const char* name : {LAST_SESSION_NAME, EXIT_SESSION_NAME}) {
        controller.RunBeforeShutdown(fmt::format("saving \"{}\"", name),
                                     notebook_.shared().sessions->PrepareSave(name, tuples));
    }
}

}  // namespace tarvel::client
