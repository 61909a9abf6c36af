#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "client/controller/sessions/GUISession.h"

namespace tarvel::client {

class Controller;
class GUIContext;
class PagesNotebook;

// Opens the default session at the start, and saves the open pages regularly and at the end. Nothing is saved before
// the session has been loaded, so an early exit cannot replace it with an empty one; nor does the blank page that
// stands in for a session that could not be read. GUI thread only.
class SessionKeeper {
public:
    // Pages that have yet to open, and the files that have yet to reach theirs. They are stored with the open pages.
    enum class WaitingPages { PREPARED, ALL };  // ALL waits for those that a worker still prepares
    using GetWaitingPages = std::function<PageTuples(WaitingPages)>;

    SessionKeeper(PagesNotebook& top_notebook, GetWaitingPages get_waiting_pages);

    void InitialiseSession(bool last_shutdown_was_bad);
    bool IsLoaded() const { return loaded_; }
    // Posts the callback, but not before the session is loaded: a page opened earlier would be in its way.
    void WhenLoaded(std::function<void()> callback);

    // The open and the waiting pages. The files of a waiting page go to an open one of its name, if there is one.
    std::shared_ptr<const PageTuples> GetPages(WaitingPages waiting) const;
    void SaveLastSession();                // runs by itself, every "last_session_save_period_minutes"
    std::string GetExitObjection() const;  // when the disk has no room for the pages
    void SaveAtExit(Controller& controller);

private:
    void OpenDefaultSession(bool last_shutdown_was_bad);
    void KeepRefusedSession();
    void OpenBlankPage();
    void ContinueAfterFailedLoad();
    void FinishLoading();
    bool HasPagesToSave() const;
    void ScheduleSave(double delay);
    double GetSavePeriod() const;

    PagesNotebook& notebook_;
    GUIContext& context_;
    const GetWaitingPages get_waiting_pages_;
    bool loaded_ = false;
    bool load_failed_ = false;
    std::vector<std::function<void()>> waiting_;
};

}  // namespace tarvel::client
