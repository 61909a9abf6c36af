#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "client/gui/pages/commands/DeleteChoices.h"
#include "client/media/db_actions/MaintenanceActions.h"

class wxWindow;

// What the thumbnail grid and the media viewers do to files. GUI thread only. None waits for the database or the disk.
// Those that take a parent window may show a dialog, during which that window may be destroyed.

namespace tarvel::client {

class GUIContext;
class WindowTasks;

Hashes GetHashSet(const std::vector<MediaResultPtr>& files);
std::vector<Hash> GetHashList(const std::vector<MediaResultPtr>& files);

// Writes one update of the type "files", unless there are no hashes. To archive:
//     WriteFilesUpdate(context, COMBINED_LOCAL_FILE_SERVICE_KEY, CONTENT_UPDATE_ARCHIVE, {hash});
void WriteFilesUpdate(GUIContext& context, const ServiceKey& service_key, ContentUpdateAction action,
                      const Hashes& hashes, std::optional<std::string> reason = std::nullopt);

// ---- deleting

// Asks "Delete files?", unless the files go to the trash and the user wants no question for that. Returns std::nullopt
// when the user cancels, or when none of the files can be deleted.
std::optional<DeleteJobs> GetDeleteFilesJobs(wxWindow* parent, GUIContext& context,
                                             const std::vector<MediaResultPtr>& files,
                                             const std::string& default_reason,
                                             const std::optional<ServiceKey>& suggested_service_key = std::nullopt);
void WriteDeleteJobs(GUIContext& context, DeleteJobs jobs);  // one after another, on a worker
// Asks the question if the option confirm_trash is set.
void UndeleteFiles(wxWindow* parent, GUIContext& context, const Hashes& hashes, std::string_view question);

// ---- opening a local file

void OpenExternally(GUIContext& context, const MediaResultPtr& file);
void OpenFileInWebBrowser(GUIContext& context, const MediaResultPtr& file);
bool CanOpenInFileBrowser(GUIContext& context, const MediaResult& file);  // whether menus offer the next
void OpenFileInFileBrowser(GUIContext& context, const MediaResultPtr& file);

// ---- editing and maintenance

// Reads the notes of the file in view, then edits them in a dialog. A busy database may answer late: no dialog opens if
// the window, whose tasks these are, is gone or shows another file by then, or if notes were asked for again.
// `get_file` returns the file in view, or null.
void ManageNotes(wxWindow* window, WindowTasks& tasks, std::function<MediaResultPtr()> get_file,
                 std::string title = "manage notes");
// Asks, then runs or schedules the job. Returns whether it runs now.
bool RegenerateFileData(wxWindow* parent, GUIContext& context, const std::vector<MediaResultPtr>& files,
                        FileMaintenanceJobType job_type);

// Asks for the name, text and expiry of a new share of these files, and stores it.
void ShareOnLocalBooru(wxWindow* parent, GUIContext& context, const std::vector<Hash>& hashes);

// ---- file repositories and IPFS services. Each takes those of the files to which it applies.

void DownloadFiles(GUIContext& context, const std::vector<Hash>& hashes);
void UploadFiles(GUIContext& context, const std::vector<MediaResultPtr>& files, const ServiceKey& service_key);
void RescindUploadFiles(GUIContext& context, const std::vector<MediaResultPtr>& files, const ServiceKey& service_key);
void PetitionFiles(wxWindow* parent, GUIContext& context, const std::vector<MediaResultPtr>& files,
                   const ServiceKey& service_key);
void PinDirectory(wxWindow* parent, GUIContext& context, const std::vector<MediaResultPtr>& files,
                  const ServiceKey& service_key);
void RescindPetitionFiles(GUIContext& context, const std::vector<MediaResultPtr>& files, const ServiceKey& service_key);

}  // namespace tarvel::client
