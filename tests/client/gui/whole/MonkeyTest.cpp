#include <fstream>
#include <random>

#include <fmt/ranges.h>
#include <wx/listctrl.h>
#include <wx/notebook.h>
#include <wx/spinctrl.h>

#include "client/controller/sessions/CreateManagementController.h"
#include "client/gui/pages/notebook/PagesNotebook.h"
#include "client/gui/shell/FrameGUI.h"
#include "client/gui/shell/URLRouter.h"
#include "foundation/base/text/Text.h"
#include "tests/client/gui/whole/SmallLibrary.h"

namespace tarvel::test {
namespace {

int GetSetting(const char* name, int fallback) {
    const char* value = getenv(name);
    return value ? std::atoi(value) : fallback;
}

// Clicks, types and chooses at random while downloads run, and fails on a crash, a hang or an error popup. The seed
// repeats the choices, though not the timing of the workers. TARVEL_MONKEY_TRACE=1 prints each action.
class Monkey : public SmallLibrary {
protected:
    Monkey() {
        OnEveryOtherDialogAndMenu([this](wxDialog& dialog) { PlayWithDialog(dialog); },
                                  [this](wxMenu& menu) {
                                      const auto paths = ListCommands(menu);
                                      if (paths.empty()) return;
                                      const MenuPath& path = Pick(paths);
                                      Note(fmt::format("popup menu: {}", fmt::join(path, " > ")));
                                      if (FindMenuItem(menu, path)->IsEnabled()) ChooseMenuItem(menu, path);
                                  });
    }
    ~Monkey() override {
        OnEveryOtherDialogAndMenu(Dismiss, [](wxMenu&) {});
    }

    void Step() {
        // Loading sessions over and over would soon give thousands of pages.
        if (auto& notebook = client().main_window().notebook(); notebook.GetNumPages() > 60) {
            Note("all pages close");
            notebook.ClosePages(notebook.GetPages(), client::PagesNotebook::Close::FOR_GOOD);
        }
        const auto frames = ListOtherFrames();
        if (!frames.empty() && Chance(frames.size() > 2 ? 2 : 25)) {
            wxTopLevelWindow* frame = Pick(frames);
            Note("close " + frame->GetTitle().utf8_string());
            frame->Close();
        } else if (!frames.empty() && !Chance(4)) {
            Act(*Pick(frames));
        } else if (Chance(8)) {
            const MenuPath path = Pick(ListMenuBarCommands());
            Note(fmt::format("menu: {}", fmt::join(path, " > ")));
            ChooseFromMenuBar(path);
        } else if (Chance(60)) {
            Note("a download begins");
            const int post = site_.AddPosts(3, {.tags = {"cat"}, .thread = 1});
            client().main_window().url_router().ImportURLFromDragAndDrop(
                Pick(std::vector{site_.GetPostURL(post), site_.GetGalleryURL("cat"), site_.GetThreadURL(1)}));
        } else if (Chance(40)) {
            Note("a page of files opens");
            client().main_window().NewPageQuery({client::LOCAL_FILE_SERVICE_KEY, hashes_});
        } else {
            Act(*main_frame());
        }
        RunPostedCalls();
        if (Chance(20)) Settle();
    }

    void ExpectNoErrors() {
        for (const std::string& error : client().TakeErrors()) {
            // The monkey types addresses at which nothing answers, and texts that are neither addresses nor paths,
            // pastes whatever it copied, and sets minimums above their maximums.
            const bool is_expected = std::ranges::any_of(
                std::array{"ConnectionException", "NetworkException", "NotFoundException", "URLClassException",
                           "No such file or directory", "does not exist!", "does not seem to exist",
                           "File name too long", "Could not save the png!", "Could not read JSON",
                           "another kind of object", "Abandoning cull now", "does not have an IPFS translation set",
                           "Missing cookie"},
                [&](const char* kind) { return HasText(error, kind); });
            EXPECT_TRUE(is_expected) << error << fmt::format("\nafter:\n{}", fmt::join(last_actions_, "\n"));
        }
    }

    int steps_left_ = GetSetting("TARVEL_MONKEY_STEPS", 300);
    const int seed_ = GetSetting("TARVEL_MONKEY_SEED", 1);

private:
    bool Chance(unsigned one_in) { return random_() % one_in == 0; }
    int Below(int limit) { return static_cast<int>(random_() % std::max(limit, 1)); }
    template <class Items>
    typename Items::value_type Pick(const Items& items) {
        return items[random_() % items.size()];
    }

    void Note(std::string action) {
        --steps_left_;
        if (GetSetting("TARVEL_MONKEY_TRACE", 0)) fmt::print(stderr, "{}\n", action);
        last_actions_.push_back(std::move(action));
        if (last_actions_.size() > 8) last_actions_.pop_front();
    }

    void PlayWithDialog(wxDialog& dialog) {
        const wxWeakRef<wxDialog> weak = &dialog;
        const int num_actions = ++depth_ > 4 ? 0 : Below(30);
        for (int i = 0; i < num_actions && steps_left_ > 0 && weak && weak->IsModal(); ++i) {
            Act(dialog);
            RunPostedCalls();
        }
        if (weak && weak->IsModal() && Chance(2)) {
            for (wxButton* button : FindAll<wxButton>(dialog)) {
                const wxString label = button->GetLabelText();
                if (!button->IsEnabled() || (label != "ok" && label != "apply")) continue;
                Note("confirm " + dialog.GetTitle().utf8_string());
                Click(*button);
                break;
            }
        }
        if (weak) Dismiss(dialog);
        --depth_;
    }

    void Act(wxTopLevelWindow& top) {
        auto windows = FindAll<wxWindow>(top);
        std::erase_if(windows, [](wxWindow* window) {
            return !window->IsEnabled() || dynamic_cast<wxStaticText*>(window) || dynamic_cast<wxStaticBox*>(window);
        });
        if (windows.empty()) return Note("nothing to do");
        wxWindow* window = Pick(windows);
        // Half of the time the largest window that draws itself, which is the grid or the viewer.
        if (!dynamic_cast<wxDialog*>(&top) && Chance(2)) {
            const auto area = [](wxWindow* w) {
                return w->GetChildren().empty() ? w->GetSize().x * w->GetSize().y : 0;
            };
            window = std::ranges::max(windows, {}, area);
        }
        Note(fmt::format("{}: {} \"{}\"", top.GetTitle().utf8_string(), typeid(*window).name(),
                         dynamic_cast<wxControl*>(window) ? window->GetLabel().Left(40).utf8_string() : ""));
        Use(*window);
    }

    void Use(wxWindow& window) {
        if (auto* text = dynamic_cast<wxTextCtrl*>(&window)) {
            if (!text->IsEditable()) return;
            const wxWeakRef<wxWindow> weak = text;
            text->SetValue(wxString::FromUTF8(Pick(texts_)));
            if (weak && Chance(2)) PressKey(*text, WXK_RETURN);
        } else if (auto* choice = dynamic_cast<wxChoice*>(&window)) {
            if (choice->IsEmpty()) return;
            Choose(*choice, choice->GetString(Below(static_cast<int>(choice->GetCount()))).utf8_string());
        } else if (auto* spin = dynamic_cast<wxSpinCtrl*>(&window)) {
            spin->SetValue(Pick(std::array{spin->GetMin(), 0, 1, 2, 100}));
            wxSpinEvent event(wxEVT_SPINCTRL, spin->GetId());
            event.SetEventObject(spin);
            spin->HandleWindowEvent(event);
        } else if (auto* list = dynamic_cast<wxListCtrl*>(&window)) {
            if (list->GetItemCount() == 0) return;
            list->SetItemState(Below(list->GetItemCount()), Chance(4) ? 0 : wxLIST_STATE_SELECTED,
                               wxLIST_STATE_SELECTED);
        } else if (auto* box = dynamic_cast<wxListBox*>(&window)) {
            if (box->IsEmpty()) return;
            wxCommandEvent event(Chance(4) ? wxEVT_LISTBOX_DCLICK : wxEVT_LISTBOX, box->GetId());
            event.SetEventObject(box);
            event.SetInt(Below(static_cast<int>(box->GetCount())));
            box->SetSelection(event.GetInt());
            box->HandleWindowEvent(event);
        } else if (auto* book = dynamic_cast<wxNotebook*>(&window)) {
            if (book->GetPageCount() > 0) book->SetSelection(Below(static_cast<int>(book->GetPageCount())));
        } else if (dynamic_cast<wxAnyButton*>(&window) || dynamic_cast<wxCheckBox*>(&window) ||
                   dynamic_cast<wxRadioButton*>(&window)) {
            Click(static_cast<wxControl&>(window));
        } else if (Chance(2)) {
            constexpr std::array<int, 22> KEYS = {WXK_RETURN, WXK_DELETE, WXK_LEFT,  WXK_RIGHT, WXK_UP,     WXK_DOWN,
                                                  WXK_HOME,   WXK_END,    WXK_SPACE, WXK_BACK,  WXK_ESCAPE, WXK_F3,
                                                  WXK_F4,     WXK_F5,     WXK_F7,    WXK_F12,   'A',        'W',
                                                  'Z',        'Y',        'U',       '+'};
            PressKey(window, Pick(KEYS), PickModifiers());
        } else {
            ClickSomewhere(window);
        }
    }

    void ClickSomewhere(wxWindow& window) {
        using Events = std::vector<wxEventType>;
        const std::array<Events, 5> clicks = {Events{wxEVT_LEFT_DOWN, wxEVT_LEFT_UP},
                                              {wxEVT_LEFT_DOWN, wxEVT_LEFT_UP},
                                              {wxEVT_LEFT_DOWN, wxEVT_LEFT_UP, wxEVT_LEFT_DCLICK, wxEVT_LEFT_UP},
                                              {wxEVT_RIGHT_DOWN, wxEVT_RIGHT_UP},
                                              {wxEVT_MIDDLE_DOWN, wxEVT_MIDDLE_UP}};
        const wxWeakRef<wxWindow> weak = &window;
        const wxPoint position(Below(window.GetClientSize().x), Below(std::min(window.GetClientSize().y, 250)));
        const int modifiers = PickModifiers();
        for (wxEventType type : Pick(clicks)) {
            if (weak) SendMouseEvent(window, type, position, modifiers);
        }
    }

    int PickModifiers() { return Pick(std::array{wxMOD_NONE, wxMOD_NONE, wxMOD_CONTROL, wxMOD_SHIFT}); }

    std::mt19937 random_{static_cast<unsigned>(seed_)};
    // Nothing here names another machine, or a folder outside the test's own.
    const std::vector<std::string> texts_ = {"",
                                             "cat",
                                             "land",
                                             "-creator:*",
                                             "system:inbox",
                                             "0",
                                             "-1",
                                             "1.5",
                                             "a & b",
                                             "日本語",
                                             "([",
                                             "%tags%",
                                             "a\tb",
                                             std::string(300, 'x'),
                                             site_.GetPostURL(2),
                                             site_.GetGalleryURL("cat"),
                                             site_.GetThreadURL(1)};
    std::deque<std::string> last_actions_;
    int depth_ = 0;
};

TEST_F(Monkey, FindsNoFault) {
    SCOPED_TRACE(fmt::format("seed {}", seed_));
    // A text that the monkey types into a path box is a relative path.
    const auto previous_folder = std::filesystem::current_path();
    std::filesystem::current_path(outside_.path());
    while (steps_left_ > 0 && !HasFailure()) {
        Step();
        ExpectNoErrors();
    }
    WaitUntilQuiet();
    ExpectNoErrors();
    std::filesystem::current_path(previous_folder);
}

}  // namespace
}  // namespace tarvel::test
