#pragma once

#include <array>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "client/controller/sessions/GUISession.h"
#include "client/core/services/KnownServices.h"
#include "client/gui/widgets/windows/Dialogs.h"

namespace tarvel::client {

class BetterButton;
class GUIContext;
class ServicesManager;

// The repositories on which the user's account may resolve petitions, by name.
std::vector<KnownService> GetPetitionServices(const ServicesManager& services);

// Asks which kind of page to open, with nine buttons that lie like the keys of a numeric keypad.
class DialogPageChooser : public Dialog {
public:
    DialogPageChooser(wxWindow* parent, GUIContext& context);

    // After OK: a page with its management controller, or an empty page of pages.
    const std::optional<PageTuple>& GetValue() const { return result_; }

private:
    struct Entry {
        std::string label;
        std::function<void()> action;
    };
    using Entries = std::vector<Entry>;

    Entries GetHomeMenu();
    Entries GetFilesMenu();
    Entries GetDownloadMenu();
    Entries GetPetitionsMenu();
    Entries GetSpecialMenu();
    Entry MenuEntry(std::string label, Entries (DialogPageChooser::*get_menu)());
    Entry PageEntry(std::string label, std::function<ManagementControllerPtr()> create);  // null: a page of pages

    void ShowMenu(Entries entries);
    void Press(int number);
    void EventCharHook(wxKeyEvent& event);

    GUIContext& context_;
    // By keypad number; index 0 is unused.
    std::array<BetterButton*, 10> buttons_{};
    std::array<std::function<void()>, 10> actions_;
    std::optional<PageTuple> result_;
};

}  // namespace tarvel::client
