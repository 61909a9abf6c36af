// A practised person tags, views, judges and deletes files by keys and clicks, and does not wait for a program that is
// slow. Each key does what it would do if the program were never late, and each click what its button said, exactly
// once. What is left of a press that has opened or closed a window does nothing: the repeats of a held key, and the
// second half of a double press.
//
// For a longer search: --gtest_repeat=100 --gtest_shuffle, which gives each run another seed. A seed repeats the
// presses and the delays, but not the load of the machine, so a rare failure may need several runs.

#include <future>
#include <thread>

#include <fmt/ranges.h>
#include <gdk/gdk.h>

#include "client/core/ClientConstants.h"
#include "client/gui/pages/commands/FileCommands.h"
#include "client/gui/pages/thumbnails/MediaPanel.h"
#include "client/media/db_actions/FileActions.h"
#include "foundation/runtime/database/TarvelDB.h"
#include "tests/support/Dice.h"
#include "tests/support/gui/PagesTest.h"
#include "tests/support/gui/RealKeys.h"

namespace tarvel::client {
namespace {

using namespace std::chrono_literals;
using namespace test;
using Clock = std::chrono::steady_clock;

constexpr int NUM_FILES = 12;
constexpr int NUM_ROUNDS = 3;
constexpr int NUM_STEPS = 12;  // in a round, or a few more until the person is back at the page

// Who presses a key again after this time has seen what it did.
constexpr auto NEXT_PRESS = 300ms;
constexpr auto DOUBLE_PRESS = 150ms;  // at most
constexpr const char* TOO_SLOW = "The machine is too slow for a double press.";

// What lies before the person. The keys go there.
enum class View { PAGE, VIEWER, TAGS, TAGS_OF_VIEWER, DELETE_QUESTION, FILTER, FILTER_QUESTION };

struct File {
    std::set<std::string> tags;
    bool is_archived = false;
    bool is_deleted = false;
};

class RandomKeys : public PagesTest {
protected:
    RandomKeys() {
        for (int i = 0; i < NUM_FILES; ++i) hashes_.push_back(client().ImportPicture(i));
        NewPage("typing", hashes_);
        Activate(frame());
        grid().SetFocus();
    }

    MediaPanel& grid() { return Find<MediaPanel>(*frame().GetCurrentPage()); }

    // ---- the person, on a thread of its own

    void Step() {
        switch (view_) {
            case View::PAGE:
                if (!dice_.OneIn(4)) GoToOtherFile();
                if (dice_.OneIn(3)) habit_ = dice_.Below(5);
                if (habit_ == 0) return Press(GDK_KEY_Return, View::VIEWER);
                if (habit_ == 1 && !file().is_deleted) return Press(GDK_KEY_Delete, View::DELETE_QUESTION);
                if (habit_ == 2 && std::ranges::none_of(files_, &File::is_deleted)) return StartFilter();
                return Press(GDK_KEY_F3, View::TAGS);

            case View::VIEWER:
                if (!dice_.OneIn(3)) GoToOtherFile();
                if (dice_.OneIn(4) && !file().is_deleted) return Press(GDK_KEY_Delete, View::DELETE_QUESTION);
                if (dice_.OneIn(4)) return Press(GDK_KEY_F3, View::TAGS_OF_VIEWER);
                if (dice_.OneIn(2)) return Press(dice_.OneIn(3) ? GDK_KEY_Escape : GDK_KEY_Return, View::PAGE);
                file().is_archived = true;
                return Press(GDK_KEY_F7);

            case View::TAGS:
            case View::TAGS_OF_VIEWER: {
                if (!dice_.OneIn(5)) EnterTag();
                if (dice_.OneIn(4)) return;
                const View behind = view_ == View::TAGS ? View::PAGE : View::VIEWER;
                if (dice_.OneIn(4)) return Click(view_ == View::TAGS ? "apply" : "close", behind);
                return Press(dice_.OneIn(3) ? GDK_KEY_Return : GDK_KEY_F3, behind);
            }
            case View::DELETE_QUESTION:
                file().is_deleted = true;
                return dice_.OneIn(2) ? Click("apply", view_behind_question_)
                                      : Press(GDK_KEY_Return, view_behind_question_);

            case View::FILTER:
                return Judge();
            case View::FILTER_QUESTION:
                return FinishFilter();
        }
    }

    File& file() { return files_[current_]; }

    void GoToOtherFile() {
        const bool forward = current_ == 0 || (current_ + 1 < NUM_FILES && !dice_.OneIn(4));
        current_ += forward ? 1 : -1;
        Press(forward ? GDK_KEY_Right : GDK_KEY_Left);
    }

    void EnterTag() {
        std::string tag;
        for (int number = num_tags_++ + 26; number > 0; number /= 26) tag += static_cast<char>('a' + number % 26);
        for (const char letter : tag) Press(static_cast<unsigned>(letter));
        Press(GDK_KEY_Return);
        file().tags.insert(tag);
    }

    // From the current file to the last one.
    void StartFilter() {
        hands_.Press(GDK_KEY_Shift_L);
        Press(GDK_KEY_End);
        ReleaseKeys();
        hands_.Release(GDK_KEY_Shift_L);
        filter_begin_ = current_;
        kept_.clear();
        deleted_.clear();
        Press(GDK_KEY_F12, View::FILTER);
    }

    void Judge() {
        Look();  // nobody judges what is not there yet
        if (current_ > filter_begin_ && dice_.OneIn(12)) return Press(GDK_KEY_Return, View::FILTER_QUESTION);
        const bool keep = dice_.OneIn(2);
        (keep ? kept_ : deleted_).insert(current_);
        const bool is_last = current_ + 1 == NUM_FILES;
        const unsigned key = keep ? GDK_KEY_space : GDK_KEY_Delete;
        is_last ? Press(key, View::FILTER_QUESTION) : Press(key);
        if (!is_last) ++current_;
        if (is_last && dice_.OneIn(2)) Press(key);
    }

    void FinishFilter() {
        Look();
        for (const size_t index : kept_) files_[index].is_archived = true;
        for (const size_t index : deleted_) files_[index].is_deleted = true;
        current_ = filter_begin_;
        if (dice_.OneIn(2)) return Click("commit", View::PAGE);
        const auto deadline = Clock::now() + 20s;
        while (Sees(View::FILTER_QUESTION)) {
            if (Clock::now() > deadline) throw std::runtime_error("The question after the filter takes no answer.");
            Press(GDK_KEY_Return, View::FILTER_QUESTION);
            std::this_thread::sleep_for(300ms);
        }
        view_ = View::PAGE;
    }

    // ---- pressing

    // A key that does not change the view if none is given.
    void Press(unsigned key, std::optional<View> next = std::nullopt) {
        Note(gdk_keyval_name(key));
        if (next && key == last_key_) std::this_thread::sleep_until(last_change_ + NEXT_PRESS);
        if (std::ranges::count(keys_down_, key)) ReleaseKeys();
        if (dice_.OneIn(4)) DelayProgram();
        if (next && dice_.OneIn(12)) {
            Note("(held)");
            hands_.Press(key, true);
            ReleaseKeys();
            std::this_thread::sleep_for(400ms);
            hands_.Release(key);
        } else if (next && dice_.OneIn(12)) {
            ReleaseKeys();
            PressTwice([&] { hands_.Press(key); }, [&] { hands_.Release(key); });
        } else {
            hands_.Press(key);
            ReleaseKeys();
            keys_down_.push_back(key);
            if (dice_.OneIn(2)) {  // else the next key goes down first
                dice_.Pause(60);
                ReleaseKeys();
            }
        }
        if (next) {
            last_key_ = key;
            last_change_ = Clock::now();
            if (next == View::DELETE_QUESTION) view_behind_question_ = view_;
            view_ = *next;
        }
        std::this_thread::sleep_for(30ms);
        dice_.Pause(dice_.OneIn(3) ? 300 : 100);
    }

    void PressTwice(const std::function<void()>& press, const std::function<void()>& release) {
        Note("(twice)");
        const auto begin = Clock::now();
        press();
        dice_.Pause(30);
        release();
        dice_.Pause(30);
        press();
        const auto end = Clock::now();
        release();
        if (end - begin > DOUBLE_PRESS) throw std::runtime_error(TOO_SLOW);
    }

    void ReleaseKeys() {
        for (const unsigned key : std::exchange(keys_down_, {})) hands_.Release(key);
    }

    // Looks for the button first, and then at what it did: a click may reach the program after the next key, as it goes
    // through the window manager.
    void Click(const char* label, View next) {
        Note(std::string("click on ") + label);
        Look();
        ReleaseKeys();
        std::optional<wxPoint> position;
        for (int i = 0; !(position = FindButton(label)); ++i) {
            if (i == 100) throw std::runtime_error("The button stays disabled.");
            std::this_thread::sleep_for(50ms);
        }
        hands_.Point(position->x, position->y);  // where it often rests already
        dice_.Pause(150);
        if (dice_.OneIn(4)) DelayProgram();
        const auto press = [&] { hands_.PressButton(); };
        const auto release = [&] { hands_.ReleaseButton(); };
        if (dice_.OneIn(3)) {
            PressTwice(press, release);
        } else {
            press();
            dice_.Pause(60);
            release();
        }
        view_ = next;
        last_key_ = 0;
        Look();
        dice_.Pause(100);
    }

    void Note(const std::string& press) { presses_ += press + " "; }

    void DelayProgram() {
        const int milliseconds = dice_.Below(250);
        Note(fmt::format("[{} ms]", milliseconds));
        wxTheApp->CallAfter([milliseconds] { std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds)); });
    }

    // ---- looking

    // Asks the program once it has done all that was pressed, and painted it.
    template <class Question>
    static auto Ask(Question question) {
        std::packaged_task<decltype(question())()> task(std::move(question));
        auto answer = task.get_future();
        const auto run = [](gpointer data) -> gboolean {
            (*static_cast<decltype(task)*>(data))();
            return G_SOURCE_REMOVE;
        };
        g_idle_add_full(G_PRIORITY_LOW, run, &task, nullptr);
        return answer.get();
    }

    static wxTopLevelWindow* GetActiveWindow() {
        for (wxWindow* window : wxTopLevelWindows) {
            auto* top = dynamic_cast<wxTopLevelWindow*>(window);
            if (top && top->IsShown() && top->IsActive()) return top;
        }
        return nullptr;
    }

    // Its centre, once it can be pressed.
    static std::optional<wxPoint> FindButton(const std::string& label) {
        return Ask([label]() -> std::optional<wxPoint> {
            wxTopLevelWindow* const window = GetActiveWindow();
            if (!window) return std::nullopt;
            const wxControl& button = FindControl(*window, label);
            if (!button.IsEnabled()) return std::nullopt;
            return button.GetScreenPosition() + button.GetSize() / 2;
        });
    }

    std::string GetTitleInView() {
        return Ask([this] {
            wxTopLevelWindow* const window = GetActiveWindow();
            if (window == &frame()) return std::string("page");
            return window ? window->GetTitle().utf8_string() + ": " + GetTexts(*window) : "nothing";
        });
    }

    bool Sees(View view) {
        static const std::map<View, std::string> TITLES = {{View::PAGE, "page"},
                                                           {View::VIEWER, "tarvel client media viewer"},
                                                           {View::TAGS, "manage tags for 1 file"},
                                                           {View::TAGS_OF_VIEWER, "manage tags"},
                                                           {View::DELETE_QUESTION, "Delete files?"},
                                                           {View::FILTER, "tarvel client media viewer"},
                                                           {View::FILTER_QUESTION, "keep "}};
        return GetTitleInView().starts_with(TITLES.at(view));
    }

    // Waits until the window is there.
    void Look() {
        const auto deadline = Clock::now() + 20s;
        while (!Sees(view_)) {
            if (Clock::now() > deadline) throw std::runtime_error(fmt::format("\"{}\" is in view.", GetTitleInView()));
            std::this_thread::sleep_for(10ms);
        }
    }

    // ---- the rounds

    // Returns what went wrong, if anything did.
    std::string PlayRound() {
        OnEveryOtherDialogAndMenu([](wxDialog&) {}, [](wxMenu&) {});
        std::thread slow_database;
        if (dice_.OneIn(3)) {
            slow_database = std::thread(
                [hold = std::make_shared<DatabaseHold>(context()),
                 time = std::chrono::milliseconds(dice_.Below(1000))] { std::this_thread::sleep_for(time); });
        }
        std::string error;
        std::atomic<bool> is_done = false, is_over = false;
        std::thread person([&] {
            try {
                for (int step = 0; step < NUM_STEPS || view_ != View::PAGE; ++step) Step();
                ReleaseKeys();
                Look();
            } catch (const std::exception& exception) {
                error = exception.what();
            }
            ReleaseKeys();
            // An open dialog would keep the test from going on.
            for (is_done = true; !is_over; std::this_thread::sleep_for(50ms)) wxTheApp->CallAfter(&CloseAll);
        });
        EXPECT_TRUE(WaitFor([&] { return is_done.load(); }, 600));
        is_over = true;
        person.join();
        // The last keys may open one only now.
        OnEveryOtherDialogAndMenu([](wxDialog& dialog) { dialog.EndModal(wxID_CANCEL); }, [](wxMenu&) {});
        if (slow_database.joinable()) slow_database.join();
        return error;
    }

    static void CloseAll() {
        for (wxWindow* window : std::vector<wxWindow*>(wxTopLevelWindows.begin(), wxTopLevelWindows.end())) {
            auto* dialog = dynamic_cast<wxDialog*>(window);
            if (dialog && dialog->IsModal()) dialog->EndModal(wxID_CANCEL);
        }
    }

    // A line for each file.
    static std::string Describe(const std::vector<File>& files, size_t focused) {
        std::string text;
        for (size_t i = 0; i < files.size(); ++i) {
            const auto& [tags, is_archived, is_deleted] = files[i];
            text += fmt::format("{}:{}{}{} {}\n", i, i == focused ? " focused" : "", is_archived ? " archived" : "",
                                is_deleted ? " deleted" : "", fmt::join(tags, " "));
        }
        return text;
    }

    std::string DescribeProgram() {
        Settle();
        std::vector<File> files;
        for (const MediaResultPtr& result : context().db().Read(action::media_results, hashes_, true)) {
            File& file = files.emplace_back();
            for (const TagText& tag : result->GetTagsManager()->GetCurrent(DEFAULT_LOCAL_TAG_SERVICE_KEY))
                file.tags.insert(tag.str());
            file.is_archived = !result->GetInbox();
            file.is_deleted = result->GetLocationsManager()->IsTrashed();
        }
        const MediaPtr focused = grid().list().GetFocusedMedia();
        return Describe(files, focused ? std::ranges::find(hashes_, focused->GetHash()) - hashes_.begin() : NUM_FILES);
    }

    void Check() {
        const std::string expected = Describe(files_, current_);
        static_cast<void>(WaitFor([&] { return DescribeProgram() == expected; }, 20));
        EXPECT_EQ(DescribeProgram(), expected);
        WriteFilesUpdate(context(), TRASH_SERVICE_KEY, CONTENT_UPDATE_UNDELETE, {hashes_.begin(), hashes_.end()});
        for (File& file : files_) file.is_deleted = false;
        Settle();
    }

    Hands hands_;
    Dice dice_{GetRunSeed()};
    std::vector<Hash> hashes_;

    // What the person believes.
    View view_ = View::PAGE;
    View view_behind_question_ = View::PAGE;
    std::vector<File> files_{NUM_FILES};
    size_t current_ = 0;
    int habit_ = 3;
    size_t filter_begin_ = 0;
    std::set<size_t> kept_, deleted_;
    int num_tags_ = 0;

    std::vector<unsigned> keys_down_;
    unsigned last_key_ = 0;  // that has changed the view
    Clock::time_point last_change_;
    std::string presses_;
};

TEST_F(RandomKeys, EachPressDoesWhatItWasMeantFor) {
    hands_.Press(GDK_KEY_Home);
    hands_.Release(GDK_KEY_Home);
    for (int round = 0; round < NUM_ROUNDS && !HasFailure(); ++round) {
        presses_.clear();
        const std::string error = PlayRound();
        if (error == TOO_SLOW) GTEST_SKIP() << error;
        SCOPED_TRACE(fmt::format("seed {}, round {}, after: {}", GetRunSeed(), round, presses_));
        EXPECT_EQ(error, "");
        Check();
    }
}

}  // namespace
}  // namespace tarvel::client
