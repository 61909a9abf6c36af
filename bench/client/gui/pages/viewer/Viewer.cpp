#include <ctime>
#include <fstream>

#include <fmt/format.h>
#include <gtk/gtk.h>

#include "bench/Stopwatch.h"
#include "client/controller/Boot.h"
#include "client/gui/pages/viewer/Animation.h"
#include "client/gui/pages/viewer/CanvasFrame.h"
#include "client/gui/pages/viewer/CanvasMediaListBrowser.h"
#include "client/gui/pages/viewer/StaticImage.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "client/gui/widgets/windows/MainWindow.h"
#include "client/media/db_actions/FileActions.h"
#include "client/media/rendering/RenderedImageCache.h"
#include "client/media/rendering/TarvelBitmap.h"
#include "client/media/store/ClientFilesManager.h"
#include "foundation/files/images/ImageHandling.h"
#include "foundation/files/video/VideoRendererFFMPEG.h"
#include "foundation/runtime/database/TarvelDB.h"
#include "tests/support/TemporaryFolder.h"
#include "tests/support/gui/Controls.h"
#include "tests/support/gui/Pixels.h"
#include "tests/support/gui/TestClient.h"
#include "tests/support/gui/Toolkit.h"

namespace tarvel::client {

namespace {

namespace fs = std::filesystem;

double GetThreadMilliseconds() {
    timespec time{};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return 1e3 * static_cast<double>(time.tv_sec) + 1e-6 * static_cast<double>(time.tv_nsec);
}

// A number from /proc/self/status.
int64_t GetProcessStatus(const std::string& name) {
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);) {
        if (line.starts_with(name)) return std::stoll(line.substr(name.size()));
    }
    return 0;
}

int CountDecoders() {
    int count = 0;
    for (const auto& process : fs::directory_iterator("/proc")) {
        std::string id, name, state;
        int parent = 0;
        std::ifstream(process.path() / "stat") >> id >> name >> state >> parent;
        count += name == "(ffmpeg)" && parent == getpid();
    }
    return count;
}

void Await(const std::function<bool()>& condition) {
    if (!test::WaitFor(condition, 120)) throw std::runtime_error("The viewer did not get there.");
}

void Idle(double seconds) {
    (void)test::WaitFor([] { return false; }, seconds);
}

// The media viewer on a screen of 1920 by 1080 pixels.
class ViewerBench {
public:
    explicit ViewerBench(test::TestClient& client) : client_(client), context_(client.context()) {}

    void Pictures() {
        std::vector<MediaResultPtr> files;
        for (int i = 0; i < 4; ++i) {
            files.push_back(Make(fmt::format("{}.jpg", i),
                                 fmt::format("testsrc2=s=6000x4000,noise=alls=12:all_seed={}", i),
                                 "-frames:v 1 -q:v 4"));
        }
        const double floor = MeasureMilliseconds(
            [&] { ResizePixelArray(LoadPixelArray(GetPath(files[0]), IMAGE_JPEG, context_.options()), {1620, 1080}); },
            3);

        Open({Read(client_.ImportPicture(1))});
        const auto is_rendered = [this] { return test::Find<StaticImage>(*viewer_).IsRendered(); };
        double cold = 1e9;
        for (int round = 0; round < 3; ++round) {
            cold = std::min(cold, MeasureMilliseconds([&] {
                                viewer_->AddMediaResults({}, {files[round]});
                                Run("view_next");
                                Await(is_rendered);
                            }));
            Run("remove_file_from_view");
            Idle(1);
        }
        fmt::print("cold 24-megapixel JPEG: {:.0f} ms; decoding and shrinking alone {:.0f} ms\n", cold, floor);

        viewer_->AddMediaResults({}, files);
        double slowest = 0;
        for (size_t i = 0; i < files.size(); ++i) {
            Await([&] { return viewer_->GetPrefetchedImage(files[i]->GetHash()).data() != nullptr; });
            Idle(1);
            slowest = std::max(slowest, MeasureMilliseconds([&] {
                                   Run("view_next");
                                   Await(is_rendered);
                               }));
        }
        fmt::print("next picture, prefetched: {:.1f} ms at worst\n", slowest);

        Idle(2);
        const int64_t memory = GetProcessStatus("VmRSS:");
        fmt::print("zoom steps:");
        while (viewer_->GetCurrentZoom() < 20) {
            const double time = MeasureMilliseconds([&] { Run("zoom_in"); });
            fmt::print(" {:g}x {:.0f} ms,", viewer_->GetCurrentZoom(), time);
        }
        fmt::print(" memory {:+} MB\n", (GetProcessStatus("VmRSS:") - memory) / 1024);
        Close();
    }

    void Video() {
        constexpr int RATE = 60, NUM_FRAMES = 600;
        const auto film = Make("film.mp4", fmt::format("testsrc2=s=1920x1080:r={}", RATE),
                               fmt::format("-frames:v {} -c:v libx264 -preset ultrafast -g 60", NUM_FRAMES));
        MediaViewOptions view = context_.options().GetMediaViewOptions(VIDEO_MP4);
        view.zoom.media_scale_down = MEDIA_VIEWER_SCALE_100;
        context_.options().SetMediaViewOptions(VIDEO_MP4, view);

        const auto read_alone = [&](int64_t first, int count) {
            return MeasureMilliseconds([&] {
                VideoRendererFFMPEG decoder(GetPath(film), VIDEO_MP4, film->GetDuration(), NUM_FRAMES, {1920, 1080});
                decoder.initialize(first);
                for (int i = 0; i < count; ++i) decoder.read_frame();
            });
        };
        const double decoder_rate = 300e3 / read_alone(0, 300);
        const double decoder_seek = (read_alone(150, 1) + read_alone(510, 1) + read_alone(330, 1)) / 3;

        Open({film});
        auto& player = test::Find<Animation>(*viewer_);
        Await([&] { return player.CurrentFrame() >= 30; });
        const int64_t first = player.CurrentFrame();
        const double thread_start = GetThreadMilliseconds();
        const double seconds = MeasureSeconds([&] { Await([&] { return player.CurrentFrame() >= first + 300; }); });
        fmt::print(
            "1080p at {} frames a second: {:.1f} played, {:.1f} ms a frame on the GUI thread; ffmpeg alone {:.0f}\n",
            RATE, 300 / seconds, (GetThreadMilliseconds() - thread_start) / 300, decoder_rate);

        double seek = 0;
        for (const int frame : {150, 510, 330}) {
            player.Pause();
            Idle(1);
            seek += MeasureMilliseconds([&] {
                player.GotoFrame(frame);
                Await([&] { return player.IsCurrentFrameDrawn(); });
            });
        }
        fmt::print("seek: {:.0f} ms; ffmpeg alone {:.0f} ms\n", seek / 3, decoder_seek);
        Close();
    }

    void HeldArrowKey() {
        std::vector<MediaResultPtr> files;
        for (int i = 0; i < 10; ++i) {
            const std::string graph = fmt::format("testsrc2=s={}x720:r=25", 1000 + 2 * i);
            files.push_back(Make("a.jpg", graph, "-frames:v 1"));
            files.push_back(Make("a.mp4", graph, "-frames:v 25 -c:v libx264 -preset ultrafast"));
            files.push_back(Make("a.gif", graph + ",scale=iw/2:-1", "-frames:v 5"));
            files.push_back(Make("a.png", graph, "-frames:v 1"));
        }
        const auto report = [&](const char* when) {
            context_.image_cache().Clear();
            fmt::print("{}: {} ffmpeg, {} threads, {} MB\n", when, CountDecoders(), GetProcessStatus("Threads:"),
                       GetProcessStatus("VmRSS:") / 1024);
        };
        report("before an arrow key is held");
        for (const char* when : {"after 500 files", "after 1,000 files"}) {
            Open(files);
            for (int i = 0; i < 500; ++i) {
                viewer_->ProcessApplicationCommand(ApplicationCommand("view_next"));
                Idle(0.025);
            }
            Close();
            report(when);
        }
    }

private:
    MediaResultPtr Read(const Hash& hash) { return context_.db().Read(action::media_results, {hash}, false).at(0); }
    MediaResultPtr Make(const std::string& name, const std::string& graph, const std::string& options) {
        return Read(client_.ImportFile(test::MakeWithFFMPEG(sources_.path() / name, graph, options)));
    }
    fs::path GetPath(const MediaResultPtr& file) { return context_.files().GetFilePath(file->GetHash()); }

    void Open(const std::vector<MediaResultPtr>& files) {
        viewer_ = ShowInCanvasFrame<CanvasMediaListBrowser>(context_.main_window()->GetFrame(), context_, Bytes(),
                                                            MakeViewerList(context_, files));
        Await([this] { return viewer_->GetSize() == wxGetDisplaySize() && viewer_->GetCurrentMedia(); });
        test::WaitUntilPainted(*viewer_);
    }
    void Close() {
        viewer_->GetParent()->Close();
        Idle(2);
    }
    // Returns when the result is on the screen.
    void Run(const std::string& command) {
        viewer_->ProcessApplicationCommand(ApplicationCommand(command));
        GdkFrameClock* clock = gtk_widget_get_frame_clock(viewer_->GetHandle());
        const gint64 frame = gdk_frame_clock_get_frame_counter(clock);
        Await([&] { return gdk_frame_clock_get_frame_counter(clock) > frame; });
        gdk_display_sync(gdk_display_get_default());
    }

    test::TestClient& client_;
    GUIContext& context_;
    test::TemporaryFolder sources_;
    CanvasMediaListBrowser* viewer_ = nullptr;
};

}  // namespace

}  // namespace tarvel::client

int main() {
    using namespace tarvel;
    client::RegisterClientObjects();
    test::StartToolkit(1920, 1080);
    {
        const test::TemporaryFolder folder;
        test::TestClient test_client(folder.path());
        client::ViewerBench bench(test_client);
        bench.Pictures();
        bench.Video();
        bench.HeldArrowKey();
    }
    test::StopToolkit();
}
