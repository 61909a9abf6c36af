#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

// Saving a notebook's tabs as a session, and opening stored sessions in it. The database is read and written on a
// worker, so each function returns before its work is done. GUI thread only.

namespace tarvel::client {

class PagesNotebook;

// Asks before it overwrites a session of the user's. `on_saved` runs if the session was stored.
void SaveGUISession(PagesNotebook& notebook, const std::string& name, std::function<void()> on_saved = {});
void SaveGUISessionAs(PagesNotebook& notebook, const std::string& suggested_name = "");  // asks for the name
void DeleteGUISession(PagesNotebook& notebook, const std::string& name);                 // asks first

// Adds the session's tabs to the notebook itself, without questions. `on_done` always runs, and is told whether the
// session could be read; if not, the error has been shown.
void OpenGUISession(PagesNotebook& notebook, const std::string& name, std::function<void(bool was_read)> on_done);

// Replaces the tabs, after asking. If the session cannot be read the tabs stay, and an empty notebook gets a blank
// page. `on_done` runs once the session has been read or has failed, but not if the user declines.
void LoadGUISession(PagesNotebook& notebook, const std::string& name, std::function<void()> on_done = {});

// Add the session as a new page of pages.
void AppendGUISession(PagesNotebook& notebook, const std::string& name);
void AppendGUISessionBackup(PagesNotebook& notebook, const std::string& name, int64_t timestamp);

}  // namespace tarvel::client
