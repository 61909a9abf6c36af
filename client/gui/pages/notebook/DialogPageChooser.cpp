#include "client/gui/pages/notebook/DialogPageChooser.h"

#include <span>

#include <wx/sizer.h>

#include "client/controller/sessions/CreateManagementController.h"
#include "client/core/options/ClientOptions.h"
#include "client/core/services/ServiceRestricted.h"
#include "client/core/services/ServicesManager.h"
#include "client/gui/widgets/controls/Buttons.h"
#include "client/gui/widgets/windows/GUIContext.h"

namespace tarvel::client {

namespace {
constexpr std::array KEYPAD_ORDER = {7, 8, 9, 4, 5, 6, 1, 2, 3};
constexpr std::array ARROW_ORDER = {8, 4, 6, 2};  // for up to four entries
}  // namespace

std::vector<KnownService> GetPetitionServices(const ServicesManager& services) {
    std::vector<KnownService> result;
    for (const ServicePtr& service : services.GetServices({REPOSITORIES.begin(), REPOSITORIES.end()}, false)) {
        auto may_overrule = [&](ContentType content_type) {
            return static_cast<ServiceRestricted&>(*service).HasPermission(content_type, PERMISSION_ACTION_OVERRULE);
        };
        if (std::ranges::any_of(REPOSITORY_CONTENT_TYPES, may_overrule)) {
            result.push_back({service->GetServiceKey(), service->GetServiceType(), service->GetName()});
        }
    }
    return result;
}

DialogPageChooser::DialogPageChooser(wxWindow* parent, GUIContext& context)
    : Dialog(parent, "new page", FramePosition::CENTER), context_(context) {
    auto* grid = new wxGridSizer(3, 3, 4, 4);
    for (int number : KEYPAD_ORDER) {
        // Every button is as wide as the longest fixed label, so the dialog keeps its size from menu to menu.
        buttons_[number] = new BetterButton(this, "duplicates processing", [this, number] { Press(number); });
        buttons_[number]->SetMinSize(buttons_[number]->GetBestSize());
        grid->Add(buttons_[number], wxSizerFlags().Expand().ReserveSpaceEvenIfHidden());
    }
    auto* sizer = new wxBoxSizer(wxVERTICAL);
    sizer->Add(grid, wxSizerFlags(1).Expand().Border(wxALL, 4));
    Bind(wxEVT_CHAR_HOOK, &DialogPageChooser::EventCharHook, this);
    SetContent(sizer, {420, 210});
    ShowMenu(GetHomeMenu());
}

DialogPageChooser::Entry DialogPageChooser::MenuEntry(std::string label, Entries (DialogPageChooser::*get_menu)()) {
    return {std::move(label), [this, get_menu] { ShowMenu((this->*get_menu)()); }};
}

DialogPageChooser::Entry DialogPageChooser::PageEntry(std::string label,
                                                      std::function<ManagementControllerPtr()> create) {
    return {std::move(label), [this, create] {
                result_ = PageTuple{create()};
                DoOK();
            }};
}

DialogPageChooser::Entries DialogPageChooser::GetHomeMenu() {
    Entries entries{MenuEntry("files", &DialogPageChooser::GetFilesMenu),
                    MenuEntry("download", &DialogPageChooser::GetDownloadMenu)};
    if (!GetPetitionsMenu().empty()) entries.push_back(MenuEntry("petitions", &DialogPageChooser::GetPetitionsMenu));
    entries.push_back(MenuEntry("special", &DialogPageChooser::GetSpecialMenu));
    return entries;
}

DialogPageChooser::Entries DialogPageChooser::GetFilesMenu() {
    std::vector<ServiceKey> keys{LOCAL_FILE_SERVICE_KEY, TRASH_SERVICE_KEY};
    if (context_.options().GetBoolean("advanced_mode")) keys.push_back(COMBINED_LOCAL_FILE_SERVICE_KEY);
    for (const KnownService& service : context_.services().GetKnownServices({FILE_REPOSITORY}))
        keys.push_back(service.key);
    Entries entries;
    for (const ServiceKey& key : keys) {
        entries.push_back(PageEntry(context_.services().GetName(key), [this, key] {
            return CreateManagementControllerQuery(context_.options(), "files", key,
                                                   MakeSearchForNewPage(context_.options(), context_.services(), key),
                                                   true);
        }));
    }
    return entries;
}

DialogPageChooser::Entries DialogPageChooser::GetDownloadMenu() {
    const ClientOptions& options = context_.options();
    return {PageEntry("urls", [&options] { return CreateManagementControllerImportURLs(options); }),
            PageEntry("watcher", [&options] { return CreateManagementControllerImportMultipleWatcher(options); }),
            PageEntry("gallery", [&options] { return CreateManagementControllerImportGallery(options); }),
            PageEntry("simple downloader",
                      [&options] { return CreateManagementControllerImportSimpleDownloader(options); })};
}

DialogPageChooser::Entries DialogPageChooser::GetPetitionsMenu() {
    Entries entries;
    for (const KnownService& service : GetPetitionServices(context_.services())) {
        entries.push_back(PageEntry(service.name, [this, key = service.key] {
            return CreateManagementControllerPetitions(context_.options(), context_.services(), key);
        }));
    }
    return entries;
}

DialogPageChooser::Entries DialogPageChooser::GetSpecialMenu() {
    return {PageEntry("page of pages", [] { return nullptr; }), PageEntry("duplicates processing", [this] {
                return CreateManagementControllerDuplicateFilter(context_.options());
            })};
}

void DialogPageChooser::ShowMenu(Entries entries) {
    std::span<const int> numbers = KEYPAD_ORDER;
    if (entries.size() <= ARROW_ORDER.size()) numbers = ARROW_ORDER;
    actions_ = {};
    for (size_t i = 0; i < std::min(entries.size(), numbers.size()); ++i) {
        actions_[numbers[i]] = std::move(entries[i].action);
        buttons_[numbers[i]]->SetText(entries[i].label);
    }
    for (int number : KEYPAD_ORDER) buttons_[number]->Show(actions_[number] != nullptr);
    if (!entries.empty()) buttons_[numbers[0]]->SetFocus();  // keys reach the dialog only while a child has the focus
    Layout();
}

void DialogPageChooser::Press(int number) {
    if (auto action = actions_[number]) action();  // a copy, because it replaces the actions
}

void DialogPageChooser::EventCharHook(wxKeyEvent& event) {
    const int key = event.GetKeyCode();
    if (key >= WXK_NUMPAD1 && key <= WXK_NUMPAD9) return Press(key - WXK_NUMPAD0);
    if (key == WXK_UP || key == WXK_NUMPAD_UP) return Press(8);
    if (key == WXK_LEFT || key == WXK_NUMPAD_LEFT) return Press(4);
    if (key == WXK_RIGHT || key == WXK_NUMPAD_RIGHT) return Press(6);
    if (key == WXK_DOWN || key == WXK_NUMPAD_DOWN) return Press(2);
    event.Skip();
}

}  // namespace tarvel::client
