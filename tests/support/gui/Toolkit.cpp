#include "tests/support/gui/Toolkit.h"

#include <cstdlib>
#include <filesystem>

#include <gtest/gtest.h>
#include <gtk/gtk.h>
#include <wx/evtloop.h>
#include <wx/wx.h>

#include "client/gui/shell/App.h"
#include "client/gui/widgets/presses/InView.h"
#include "tests/support/VirtualDisplay.h"

namespace tarvel::test {

namespace {

struct Toolkit {
    Toolkit(int width, int height) : display(width, height) {}

    VirtualDisplay display;
    std::unique_ptr<wxGUIEventLoop> loop;
};
Toolkit* toolkit = nullptr;

void FailOnAssertion(const wxString& file, int line, const wxString& function, const wxString& condition,
                     const wxString& text) {
    ADD_FAILURE() << "Toolkit assertion \"" << condition.utf8_string() << "\" failed in " << function.utf8_string()
                  << " (" << file.utf8_string() << ":" << line << "): " << text.utf8_string();
}

GLogWriterOutput FailOnWarning(GLogLevelFlags level, const GLogField* fields, gsize count, gpointer) {
    if (level & (G_LOG_LEVEL_ERROR | G_LOG_LEVEL_CRITICAL | G_LOG_LEVEL_WARNING)) {
        char* text = g_log_writer_format_fields(level, fields, count, false);
        ADD_FAILURE() << "Toolkit warning: " << text;
        g_free(text);
    }
    return G_LOG_WRITER_HANDLED;
}

class FailingLog : public wxLog {
protected:
    void DoLogTextAtLevel(wxLogLevel level, const wxString& text) override {
        if (level <= wxLOG_Warning) ADD_FAILURE() << "Toolkit warning: " << text.utf8_string();
    }
};

void RunEventLoop() {
    const guint tick = g_timeout_add(5, [](gpointer) -> gboolean { return G_SOURCE_CONTINUE; }, nullptr);
    g_main_context_iteration(nullptr, true);
    g_source_remove(tick);
}

void SaveScreenRect(wxRect rect, const std::string& name) {
    gdk_display_sync(gdk_display_get_default());
    rect.Intersect(wxRect(wxGetDisplaySize()));
    auto folder = std::filesystem::read_symlink("/proc/self/exe").parent_path().parent_path() / "screenshots";
    std::filesystem::create_directories(folder);
    GdkPixbuf* picture =
        gdk_pixbuf_get_from_window(gdk_get_default_root_window(), rect.x, rect.y, rect.width, rect.height);
    ASSERT_NE(picture, nullptr) << "The window is not on the screen.";
    EXPECT_TRUE(gdk_pixbuf_save(picture, (folder / (name + ".png")).c_str(), "png", nullptr, nullptr));
    g_object_unref(picture);
}

}  // namespace

void StartToolkit(int screen_width, int screen_height) {
    if (toolkit) return;
    toolkit = new Toolkit(screen_width, screen_height);
    setenv("DISPLAY", toolkit->display.GetName().c_str(), 1);
    setenv("NO_AT_BRIDGE", "1", 1);
    setenv("GSETTINGS_BACKEND", "memory", 1);
    setenv("GDK_BACKEND", "x11", 1);
    setenv("GTK_IM_MODULE", "gtk-im-context-simple", 1);  // that of the user's desktop may print warnings of its own
    g_log_set_writer_func(FailOnWarning, nullptr, nullptr);
    if (!client::App::Start()) throw std::runtime_error("Could not open the virtual display.");
    // The default depends on what else is installed.
    g_object_set(gtk_settings_get_default(), "gtk-font-name", "DejaVu Sans 10", nullptr);
    wxSetAssertHandler(FailOnAssertion);
    delete wxLog::SetActiveTarget(new FailingLog);
    g_object_set(gtk_settings_get_default(), "gtk-enable-animations", FALSE, nullptr);
    toolkit->loop = std::make_unique<wxGUIEventLoop>();
    wxEventLoopBase::SetActive(toolkit->loop.get());
    pass_time = RunEventLoop;
}

void StopToolkit() {
    if (!toolkit) return;
    wxEventLoopBase::SetActive(nullptr);
    toolkit->loop.reset();
    client::App::Stop();
    // The process keeps its connection until it ends, and Xlib would end it with an error if the server went first. The
    // display's programs end with this thread.
}

void RunPostedCalls() {
    auto done = std::make_shared<bool>(false);
    wxTheApp->CallAfter([done] { *done = true; });
    EXPECT_TRUE(WaitFor([&] { return *done; }));
}

void WaitUntilPainted(wxWindow& window) {
    wxWeakRef<wxWindow> top = wxGetTopLevelParent(&window);
    auto is_on_screen = [&] {
        if (!top || !top->IsShown()) return true;  // as popups, it may go by itself
        GdkWindow* native = gtk_widget_get_window(top->GetHandle());
        return native && gdk_window_is_viewable(native) && gtk_widget_get_mapped(top->GetHandle());
    };
    ASSERT_TRUE(WaitFor(is_on_screen)) << "The window is not shown.";
    // A new size takes a round trip through the window manager, and the layout that follows may ask for another.
    wxRect last;
    for (int steady_frames = 0; top && steady_frames < 3; ++steady_frames) {
        if (std::exchange(last, top->GetRect()) != top->GetRect()) steady_frames = 0;
        gdk_display_sync(gdk_display_get_default());
        RunPostedCalls();
        if (!top || !top->IsShown()) return;
        auto* clock = static_cast<GdkFrameClock*>(g_object_ref(gtk_widget_get_frame_clock(top->GetHandle())));
        const gint64 frame = gdk_frame_clock_get_frame_counter(clock);
        EXPECT_TRUE(WaitFor([&] {
            // Asked again and again: a frame that a resize interrupted takes the request without counting as a new one.
            gdk_frame_clock_request_phase(clock, GDK_FRAME_CLOCK_PHASE_AFTER_PAINT);
            return !top || !top->IsShown() || gdk_frame_clock_get_frame_counter(clock) > frame;
        }));
        g_object_unref(clock);
    }
}

void Activate(wxWindow& window) {
    auto* top = static_cast<wxTopLevelWindow*>(wxGetTopLevelParent(&window));
    WaitUntilPainted(*top);
    if (!top->IsActive()) top->Raise();
    EXPECT_TRUE(WaitFor([&] { return top->IsActive(); })) << "The window did not get the keyboard.";
    EXPECT_TRUE(WaitFor([] { return client::GetServerTime() - client::GetLastPressTime() > client::REACTION_TIME; }));
}

void CloseAboutWindow() {
    GList* windows = gtk_window_list_toplevels();
    for (GList* item = windows; item; item = item->next) {
        if (GTK_IS_ABOUT_DIALOG(item->data)) gtk_window_close(GTK_WINDOW(item->data));
    }
    g_list_free(windows);
}

void Screenshot(wxWindow& window, const std::string& name) {
    WaitUntilPainted(window);
    wxRect rect = window.GetScreenRect();
    if (window.IsTopLevel()) {
        GdkRectangle frame;
        gdk_window_get_frame_extents(gtk_widget_get_window(window.GetHandle()), &frame);
        rect = wxRect(frame.x, frame.y, frame.width, frame.height);
    }
    SaveScreenRect(rect, name);
}

void Screenshot(const std::string& name) {
    std::vector<wxWeakRef<wxWindow>> windows(wxTopLevelWindows.begin(), wxTopLevelWindows.end());
    for (const auto& window : windows) {
        if (window && window->IsShown()) WaitUntilPainted(*window);
    }
    SaveScreenRect(wxRect(wxGetDisplaySize()), name);
}

}  // namespace tarvel::test
