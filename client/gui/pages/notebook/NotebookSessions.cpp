#include "client/gui/pages/notebook/NotebookSessions.h"

#include <fmt/format.h>

#include "client/controller/sessions/SessionStore.h"
#include "client/core/ClientConstants.h"
#include "client/core/options/LegacyOptions.h"
#include "client/gui/pages/notebook/PagesNotebook.h"
#include "client/gui/widgets/questions/Questions.h"
#include "client/gui/widgets/windows/DesktopDialogs.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "client/media/lists/PageTopics.h"
#include "foundation/base/Globals.h"
#include "foundation/base/ScopeExit.h"
#include "foundation/base/text/Print.h"

namespace tarvel::client {

namespace {

constexpr char OVERWRITE_TITLE[] = "Overwrite existing session?";

void Store(PagesNotebook& notebook, const std::string& name, std::function<void()> on_saved = {}) {
    auto tuples = std::make_shared<PageTuples>(notebook.GetPageTuple().pages);
    notebook.tasks().Run("save a session", notebook.shared().sessions->PrepareSave(name, std::move(tuples)),
                         std::move(on_saved));
}

// Reads a session on a worker, which then also does `more_work`. The callback gets nullopt after a failure, which has
// been shown by then.
void Read(
    PagesNotebook& notebook, const std::string& name, std::optional<int64_t> timestamp,
    std::function<void(std::optional<PageTuples>)> then, std::function<void()> more_work = [] {}) {
    auto on_error = [=](std::exception_ptr error) {
        ShowText(fmt::format("While trying to load session {}{}, this error happened:", name,
                             timestamp ? fmt::format(" (ts {})", *timestamp) : ""));
        ShowException(error);
        then(std::nullopt);
    };
    notebook.tasks().Run(
        "read a session",
        [sessions = notebook.shared().sessions, name, timestamp, more_work = std::move(more_work)] {
            PageTuples tuples = sessions->Load(name, timestamp);
            more_work();
            return tuples;
        },
        [then](PageTuples tuples) { then(std::move(tuples)); }, {.on_error = on_error});
}

void Append(PagesNotebook& notebook, const std::string& name, std::optional<int64_t> timestamp) {
    Read(notebook, name, timestamp, [&notebook, name](std::optional<PageTuples> tuples) {
        if (tuples) {
            notebook.NewPagesNotebook(name, false)->AppendSessionPageTuples(std::move(*tuples));
        } else {
            notebook.NewPageQuery({LOCAL_FILE_SERVICE_KEY});
        }
    });
}

}  // namespace

void SaveGUISession(PagesNotebook& notebook, const std::string& name, std::function<void()> on_saved) {
    const auto alive = notebook.tasks().token();
    if (!IsReservedSessionName(name) &&
        !Confirm(&notebook, "Overwrite this session?", {.title = OVERWRITE_TITLE, .yes_label = "yes, overwrite"})) {
        return;
    }
    if (!alive.expired()) Store(notebook, name, std::move(on_saved));
}

void SaveGUISessionAs(PagesNotebook& notebook, const std::string& suggested_name) {
    const auto alive = notebook.tasks().token();
    while (!alive.expired()) {
        const auto name = EnterText(&notebook, "Enter a name for the new session.", {.default_text = suggested_name});
        if (!name || alive.expired()) return;
        if (IsReservedSessionName(*name)) {
            ShowMessageBox(&notebook, "Sorry, you cannot have that name! Try another.");
            continue;
        }
        if (notebook.shared().sessions->GetCatalogue()->names.contains(*name)) {
            const int answer = GetYesNo(
                &notebook, fmt::format("Session \"{}\" already exists! Do you want to overwrite it?", *name),
                {.title = OVERWRITE_TITLE, .yes_label = "yes, overwrite", .no_label = "no, choose another name"});
            if (answer == wxID_NO) continue;
            if (answer != wxID_YES || alive.expired()) return;
        }
        return Store(notebook, *name);
    }
}

void DeleteGUISession(PagesNotebook& notebook, const std::string& name) {
    const auto alive = notebook.tasks().token();
    const std::string question = fmt::format("Delete session \"{}\"?", name);
    if (!Confirm(&notebook, question, {.title = "Delete session?", .focus_no = true})) return;  // with its backups
    if (alive.expired()) return;
    notebook.tasks().Run(
        "delete a session", [sessions = notebook.shared().sessions, name] { sessions->Delete(name); },
        [&context = notebook.shared().context, name] {
            // With an unknown one, each start would show a blank page, and no autosave would keep the user's pages.
            const auto current = context.legacy_options().Load();
            if (current->default_gui_session != name) return;
            auto options = std::make_shared<LegacyOptions>(*current);
            options->default_gui_session = LAST_SESSION_NAME;
            context.legacy_options().Store(std::move(options));
            context.SaveOptions();
        });
}

void OpenGUISession(PagesNotebook& notebook, const std::string& name, std::function<void(bool was_read)> on_done) {
    Read(notebook, name, std::nullopt, [&notebook, on_done](std::optional<PageTuples> tuples) {
        if (tuples) {
            // The user has had all of them open before, and whoever declined would lose the others.
            const ScopeExit restore(
                [had_no_limit = TG::no_page_limit_mode.exchange(true)] { TG::no_page_limit_mode = had_no_limit; });
            notebook.AppendSessionPageTuples(std::move(*tuples));
        }
        on_done(tuples.has_value());
    });
}

void LoadGUISession(PagesNotebook& notebook, const std::string& name, std::function<void()> on_done) {
    const auto alive = notebook.tasks().token();
    if (notebook.GetNumTabs() > 0) {
        const std::string question = fmt::format("Close the current pages and load session \"{}\"?", name);
        if (!Confirm(&notebook, question, {.title = "Clear and load session?"}) || alive.expired()) return;
        try {
            notebook.TestAbleToClose();
        } catch (const VetoException&) {
            return;
        }
        if (alive.expired()) return;
    }
    // The old pages can be had back from "last session", so they are not closed before they are saved there. That may
    // be the very session to load, which is therefore read first.
    const auto save_old_pages = notebook.shared().sessions->PrepareSave(
        LAST_SESSION_NAME, std::make_shared<const PageTuples>(notebook.GetPageTuple().pages));
    // Only what the user agreed to close is closed, not a page that opens while the database is waited for.
    const auto replace_pages = [&notebook, on_done, old_keys = notebook.GetPageKeys()](auto tuples) {
        if (tuples) {
            std::vector<NotebookTab*> tabs = notebook.GetPages();
            std::erase_if(tabs, [&](NotebookTab* tab) { return !std::ranges::count(old_keys, tab->GetPageKey()); });
            notebook.ClosePages(tabs, PagesNotebook::Close::FOR_GOOD);
            notebook.AppendSessionPageTuples(std::move(*tuples));
        } else if (notebook.GetNumTabs() == 0) {
            notebook.NewPageQuery({LOCAL_FILE_SERVICE_KEY});
        }
        if (on_done) on_done();
    };
    Read(notebook, name, std::nullopt, replace_pages, notebook.GetNumTabs() > 0 ? save_old_pages : [] {});
}

void AppendGUISession(PagesNotebook& notebook, const std::string& name) {
    Append(notebook, name, std::nullopt);
}

void AppendGUISessionBackup(PagesNotebook& notebook, const std::string& name, int64_t timestamp) {
    Append(notebook, name, timestamp);
}

}  // namespace tarvel::client
