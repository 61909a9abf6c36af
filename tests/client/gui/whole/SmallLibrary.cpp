#include "tests/client/gui/whole/SmallLibrary.h"

#include <fstream>

#include "client/controller/Controller.h"
#include "client/core/Topics.h"
#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/gui/pages/notebook/PagesNotebook.h"
#include "client/gui/shell/FrameGUI.h"
#include "foundation/base/Clock.h"
#include "foundation/base/model/Keys.h"
#include "foundation/runtime/system/Processes.h"
#include "tests/support/downloader/TestSiteDefinitions.h"
#include "tests/support/gui/Tagging.h"

namespace tarvel::test {

namespace {

// Labels of items, and of whole submenus.
const std::set<std::string> LEFT_OUT = {
    "exit",  "restart",      "exit and force shutdown maintenance",   "debug",
    "DEBUG", "add defaults", "run and initialise server for testing", "manage upnp"};

void CollectCommands(const wxMenu& menu, const MenuPath& above, std::vector<MenuPath>& paths) {
    for (const wxMenuItem* item : menu.GetMenuItems()) {
        MenuPath path = above;
        path.push_back(item->GetItemLabelText().utf8_string());
        if (item->IsSeparator() || !item->IsEnabled() || LEFT_OUT.contains(path.back())) continue;
        if (item->GetSubMenu())
            CollectCommands(*item->GetSubMenu(), path, paths);
        else
            paths.push_back(path);
    }
}

}  // namespace

SmallLibrary::SmallLibrary() {
    using namespace client;
    static const TemporaryFolder programs;
    if (!std::filesystem::exists(programs / "xdg-open")) {
        for (const char* name : {"xdg-open", "upnpc"}) {
            std::ofstream(programs / name) << "#!/bin/sh\n";
            std::filesystem::permissions(programs / name, std::filesystem::perms::owner_all);
        }
        // The client's threads run already. They read only other variables, and replacing a value moves none of those.
        setenv("PATH", fmt::format("{}:{}", programs.path().string(), getenv("PATH")).c_str(), 1);
    }

    auto services = context().services().GetServices();
    services.push_back(GenerateService(GenerateKey(), LOCAL_RATING_LIKE, "favourites"));
    services.push_back(GenerateService(GenerateKey(), LOCAL_RATING_NUMERICAL, "stars"));
    client().controller().SetServices(services);
    context().options().SetBoolean("advanced_mode", true);
    context().legacy_options().Update([this](const auto& old) {
        auto changed = std::make_shared<LegacyOptions>(*old);
        changed->export_path = outside_.path();
        changed->delete_to_recycle_bin = false;
        return changed;
    });

    NetworkDomainManager& domains = context().domain_manager();
    domains.SetGUGs({});
    NetworkDomainManager::SetDefaultGUGKeyAndName(context().options(), AddTestSiteDefinitions(domains, site_));
    RemoveWaits(context().options(), context().bandwidth_manager());
    site_.AddPosts(30, {.tags = {"cat", "creator:someone"}, .thread = site_.AddThread("cats")});

    for (int i = 0; i < 12; ++i) hashes_.push_back(client().ImportPicture(i, 300 + 40 * i, 600 - 30 * i));
    RunProcess({"ffmpeg", "-f", "lavfi", "-i", "testsrc=s=160x120:d=1", "-pix_fmt", "yuv420p", outside_ / "clip.mp4"});
    hashes_.push_back(client().ImportFile(outside_ / "clip.mp4"));
    AddTag(client(), "landscape", {hashes_.begin(), hashes_.begin() + 8});
    AddTag(client(), "creator:someone", {hashes_.begin() + 4, hashes_.end()});
    AddSibling(client(), "scenery", "landscape");
    AddParent(client(), "landscape", "outdoors");

    context().publisher().pub(client::topic::notify_new_options);
    client().main_window().notebook().NewPageQuery({LOCAL_FILE_SERVICE_KEY, hashes_});
    WaitUntilQuiet();
}

std::vector<MenuPath> SmallLibrary::ListCommands(const wxMenu& menu) {
    std::vector<MenuPath> paths;
    CollectCommands(menu, {}, paths);
    return paths;
}

std::vector<MenuPath> SmallLibrary::ListMenuBarCommands() {
    std::vector<MenuPath> paths;
    const wxMenuBar& bar = *main_frame()->GetMenuBar();
    for (size_t i = 0; i < bar.GetMenuCount(); ++i) {
        CollectCommands(*bar.GetMenu(i), {bar.GetMenuLabelText(i).utf8_string()}, paths);
    }
    return paths;
}

void SmallLibrary::ChooseFromMenuBar(const MenuPath& path) {
    const wxMenuBar& bar = *main_frame()->GetMenuBar();
    const int index = bar.FindMenu(wxString::FromUTF8(path.front()));
    const MenuPath below(path.begin() + 1, path.end());
    if (index != wxNOT_FOUND && FindMenuItem(*bar.GetMenu(index), below)) ChooseMenuItem(*bar.GetMenu(index), below);
}

std::vector<wxTopLevelWindow*> SmallLibrary::ListOtherFrames() {
    std::vector<wxTopLevelWindow*> frames;
    for (wxWindow* window : wxTopLevelWindows) {
        auto* frame = dynamic_cast<wxFrame*>(window);
        if (frame && frame != main_frame() && frame->IsShown() && !frame->HasFlag(wxFRAME_TOOL_WINDOW) &&
            !wxTheApp->IsScheduledForDestruction(frame)) {
            frames.push_back(frame);
        }
    }
    return frames;
}

void SmallLibrary::Dismiss(wxDialog& dialog) {
    const wxWeakRef<wxDialog> weak = &dialog;
    if (dialog.IsModal()) PressKey(dialog, WXK_ESCAPE);
    if (weak && weak->IsModal()) weak->EndModal(wxID_CANCEL);
}

void SmallLibrary::WaitUntilQuiet() {
    const auto is_modal = [](wxWindow* window) { return dynamic_cast<wxDialog*>(window) && window->IsShown(); };
    const auto is_quiet = [this] {
        const auto workers = client().controller().GetThreadsSnapshot().workers;
        return std::ranges::none_of(workers, [](const ThreadSummary& worker) { return worker.job != "idle"; });
    };
    Settle();
    // A worker may be waiting for the dialog from which this is called.
    static_cast<void>(
        WaitFor(is_quiet, std::any_of(wxTopLevelWindows.begin(), wxTopLevelWindows.end(), is_modal) ? 0.3 : 5));
    Settle();
}

}  // namespace tarvel::test
