#include "client/gui/manage/files/RepairFileSystemPanel.h"

#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/lists/BetterListCtrlPanel.h"
#include "client/gui/widgets/lists/ListLayouts.h"
#include "client/gui/widgets/questions/Questions.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "client/media/db_actions/FileActions.h"
#include "foundation/runtime/database/TarvelDB.h"

namespace tarvel::client {
namespace {

constexpr const char* EXPLANATION =
    "This dialog has launched because some expected file storage directories were not found. This is a serious error. "
    "You have two options:\n\n"
    "1) If you know what these should be (e.g. you recently remapped their external drive to another location), update "
    "the paths here manually. For most users, this will be clicking _add a possibly correct location_ and then select "
    "the new folder where the subdirectories all went. You can repeat this if your folders are missing in multiple "
    "locations. Check everything reports _ok!_\n\n"
    "Although it is best if you can find everything, you only _have_ to fix the subdirectories starting with 'f', "
    "which store your original files. Those starting 't' and 'r' are for your thumbnails, which can be regenerated "
    "with a bit of work.\n\n"
    "Then hit 'apply', and the client will launch. You should double-check all your locations under database->migrate "
    "database immediately.\n\n"
    "2) If the locations are not available, or you do not know what they should be, or you wish to fix this outside of "
    "the program, hit 'cancel' to gracefully cancel client boot. Feel free to ask for help. If a drive is gone for "
    "good, 'database_migration.html' in the install_dir/help directory tells how to go on without it.";

constexpr const char* THUMBNAILS_NOTE =
    "\n\nSPECIAL NOTE FOR YOUR SITUATION: The only paths missing are thumbnail paths. If you cannot recover these "
    "folders, you can hit apply to create empty paths at the original or corrected locations and then run a "
    "maintenance routine to regenerate the thumbnails from their originals.";

bool HoldsFiles(const MissingFolder& folder) {
    return folder.prefix.starts_with('f');
}

}  // namespace

RepairFileSystemPanel::RepairFileSystemPanel(wxWindow* parent, GUIContext& context,
                                             const std::set<MissingFolder>& missing)
    : ManagePanel(parent), context_(context) {
    const bool only_thumbnails = std::ranges::none_of(missing, HoldsFiles);
    auto* text = WrappedText(this, fmt::format("{}{}", EXPLANATION, only_thumbnails ? THUMBNAILS_NOTE : ""), 900);

    auto* panel = new BetterListCtrlPanel(this);
    list_ = panel->MakeList<MissingFolder>(list_layout::repair_locations,
                                           [this](const MissingFolder& folder) { return GetRow(folder); });
    list_->SetData(missing);
    panel->AddEditButton([this] { SetLocationOfSelected(); }, "set correct location");
    panel->AddButton("add a possibly correct location (let the client figure out what it contains)",
                     [this] { AddPossibleLocation(); });

    SetSizer(Column({text, Gap(), Grow(panel)}));
}

ListRow RepairFileSystemPanel::GetRow(const MissingFolder& folder) const {
    const ListCell prefix(
        folder.prefix,
        std::vector<int>(folder.prefix.begin(), folder.prefix.end()));  // sorts as plain text, not in human order
    const auto correction = corrections_.find(folder.prefix);
    const bool is_corrected = correction != corrections_.end();
    const bool is_found = HasFolder(is_corrected ? correction->second : folder.location, folder.prefix);
    return {folder.location.string(), prefix, is_corrected ? correction->second.string() : "",
            is_found       ? "ok!"
            : is_corrected ? "not found"
                           : ""};
}

// A drive that is away may take seconds for each error, so it gets one question, not one for each of its folders.
bool RepairFileSystemPanel::HasFolder(const std::filesystem::path& location, const std::string& prefix) const {
    std::error_code unreadable;
    const auto [answer, is_new] = are_there_.try_emplace(location, false);
    if (is_new) answer->second = std::filesystem::is_directory(location, unreadable);
    return answer->second && std::filesystem::is_directory(location / prefix, unreadable);
}

void RepairFileSystemPanel::SetLocationOfSelected() {
    const auto location = ChooseExistingFolder(this, "Select correct location.");
    if (!location) return;
    are_there_.clear();
    for (const MissingFolder& folder : list_->GetSelected()) corrections_[folder.prefix] = *location;
    list_->UpdateDatas();
}

void RepairFileSystemPanel::AddPossibleLocation() {
    const auto location = ChooseExistingFolder(this, "Select the potential correct location.");
    if (!location) return;
    are_there_.clear();
    bool holds_any = false;
    for (const MissingFolder& folder : list_->GetData()) {
        if (!HasFolder(*location, folder.prefix)) continue;
        corrections_[folder.prefix] = *location;
        holds_any = true;
    }
    list_->UpdateDatas();
    if (!holds_any) {
        ShowMessageBox(this, fmt::format("\"{}\" holds none of the missing subdirectories. Please choose the folder in "
                                         "which \"{}\" lies.",
                                         location->string(), list_->GetData().front().prefix));
    }
}

void RepairFileSystemPanel::CommitChanges() {
    are_there_.clear();  // a drive may have been plugged in meanwhile
    std::vector<RepairedLocation> rows;
    bool thumbnails_are_lost = false;
    for (const MissingFolder& folder : list_->GetData()) {
        const auto correction = corrections_.find(folder.prefix);
        const bool chosen = correction != corrections_.end();
        const std::filesystem::path& location = chosen ? correction->second : folder.location;
        if (!HasFolder(location, folder.prefix)) {
            if (HoldsFiles(folder))
                throw VetoException(chosen ? "You did not find all the correct file locations!"
                                           : "You did not correct all the file locations!");
            thumbnails_are_lost = true;
        }
        rows.push_back({folder.location, folder.prefix, location});
    }

    if (thumbnails_are_lost &&
        !Confirm(
            this,
            "Some or all of your incorrect paths have not been corrected, but they are all thumbnail paths.\n\nWould "
            "you like instead to create new empty subdirectories at the previous (or corrected, if you have entered "
            "them) locations?\n\nThe client makes each thumbnail again when it first shows the file.")) {
        throw VetoException();
    }
    context_.db().WriteSynchronous(action::repair_client_files, rows);
}

}  // namespace tarvel::client
