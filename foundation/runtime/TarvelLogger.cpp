#include "foundation/runtime/TarvelLogger.h"

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <fcntl.h>
#include <iostream>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

#include <fmt/format.h>

#include "foundation/base/Clock.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/Mutex.h"
#include "foundation/base/text/Print.h"
#include "foundation/runtime/system/FileDescriptor.h"

namespace tarvel {

namespace fs = std::filesystem;

namespace {

constexpr int CONSOLE_PATIENCE = 1000;  // milliseconds
constexpr size_t LONGEST_LINE = 65536;  // of libraries, which may write no line break at all
constexpr int64_t LONG_LOG = 100'000'000;

std::atomic<bool> log_is_long{false};

tm GetLocalTime() {
    time_t now = GetNow();
    tm local = {};
    localtime_r(&now, &local);
    return local;
}

FileDescriptor Duplicate(int descriptor) {
    return FileDescriptor(fcntl(descriptor, F_DUPFD_CLOEXEC, 3));
}

// The journal of systemd has a time stamp of its own for each line.
bool IsJournal(const FileDescriptor& console) {
    const char* journal = getenv("JOURNAL_STREAM");
    struct stat status;
    return journal && fstat(console.get(), &status) == 0 &&
           fmt::format("{}:{}", status.st_dev, status.st_ino) == journal;
}

}  // namespace

// The file and the console.
class TarvelLogger::Log : public PrintTarget {
public:
    Log(fs::path folder, std::string program)
        : folder_(std::move(folder)),
          program_(std::move(program)),
          console_(Duplicate(STDOUT_FILENO)),
          stamps_console_(!IsJournal(console_)) {
        Lock lock(lock_);
        OpenFile();
        if (!file_) WriteToConsole(fmt::format("Could not open the log {}: {}\n", path_.string(), strerror(errno)));
    }

    void write(std::string_view text) override {
        Lock lock(lock_);
        if (closed_ || text.empty()) return;
        std::string stamped;
        if (text != "\n") {
            tm local = GetLocalTime();
            char stamp[32];
            strftime(stamp, sizeof(stamp), "%Y/%m/%d %H:%M:%S: ", &local);
            stamped = stamp;
        }
        stamped += text;
        if (!file_.WriteAll(stamped)) GoOnInFile(stamped);
        size_ += std::ssize(stamped);
        if (size_ > LONG_LOG && !log_is_long.exchange(true)) {
            file_.WriteAll("This log is long, so it gets no more lines about requests this month.\n");
        }
        WriteToConsole(stamps_console_ ? stamped : text);
    }

    // Nothing is ever kept back, so this only looks for a new month, or for a log that can be opened by now.
    void flush() override {
        Lock lock(lock_);
        if (!closed_ && (!file_ || GetPath() != path_)) OpenFile();
    }

    void Close() {
        Lock lock(lock_);
        closed_ = true;
        file_.Close();
        console_.Close();
    }

private:
    fs::path GetPath() const {
        tm local = GetLocalTime();
        return folder_ / (fmt::format("{} - {}-{}.log", program_, local.tm_year + 1900, local.tm_mon + 1));
    }

    // Keeps the old file when there can be no new one.
    void OpenFile() REQUIRES(lock_) {
        path_ = GetPath();
        FileDescriptor file(open(path_.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0600));
        if (!file) return;
        struct stat status;
        size_ = fstat(file.get(), &status) == 0 ? status.st_size : 0;
        if (size_ == 0) file.WriteAll("\uFEFF");
        log_is_long = false;
        file_ = std::move(file);
    }

    // After its drive was away, a file has to be opened again. None is created, since the folder may be the empty mount
    // point.
    void GoOnInFile(std::string_view text) REQUIRES(lock_) {
        FileDescriptor file(open(path_.c_str(), O_WRONLY | O_APPEND | O_CLOEXEC));
        if (file && file.WriteAll(text)) file_ = std::move(file);
    }

    // A console may be gone, or stopped by a key or a reader that does not read: nothing of that may hold up the
    // program.
    void WriteToConsole(std::string_view text) REQUIRES(lock_) {
        while (!text.empty() && console_) {
            pollfd console = {console_.get(), POLLOUT, 0};
            bool ready = poll(&console, 1, console_stopped_ ? 0 : CONSOLE_PATIENCE) > 0;
            console_stopped_ = !ready;
            if (!ready) return;
            std::string_view piece = text.substr(0, PIPE_BUF);  // has room when a pipe is ready
            if (!console_.WriteAll(piece) && errno != EAGAIN) console_.Close();
            text.remove_prefix(piece.size());
        }
    }

    const fs::path folder_;
    const std::string program_;
    Mutex lock_;
    fs::path path_ GUARDED_BY(lock_);
    FileDescriptor file_ GUARDED_BY(lock_);
    int64_t size_ GUARDED_BY(lock_) = 0;
    FileDescriptor console_ GUARDED_BY(lock_);  // closed once it has failed
    const bool stamps_console_;
    bool console_stopped_ GUARDED_BY(lock_) = false;
    bool closed_ GUARDED_BY(lock_) = false;
};

// Takes the place of the standard output and error by a pipe, whose other end a thread reads line by line.
class TarvelLogger::StandardStreams {
public:
    explicit StandardStreams(std::shared_ptr<Log> log)
        : log_(std::move(log)), output_(Duplicate(STDOUT_FILENO)), errors_(Duplicate(STDERR_FILENO)) {
        int ends[2];
        if (pipe2(ends, O_CLOEXEC) != 0)
            throw TarvelException(std::string("No pipe could be made: ") + strerror(errno));
        reading_end_ = FileDescriptor(ends[0]);
        FileDescriptor writing_end(ends[1]);
        fcntl(reading_end_.get(), F_SETFL, O_NONBLOCK);
        FlushBuffers();
        for (int stream : {STDOUT_FILENO, STDERR_FILENO}) dup2(writing_end.get(), stream);
        setvbuf(stdout, nullptr, _IOLBF, BUFSIZ);
        reader_ = std::thread([this] { Read(); });

        abort_pipe = reading_end_.get();
        struct sigaction action = {};
        action.sa_handler = WaitForReader;
        sigaction(SIGABRT, &action, &previous_abort_);
    }

    ~StandardStreams() {
        sigaction(SIGABRT, &previous_abort_, nullptr);
        FlushBuffers();
        Restore(output_, STDOUT_FILENO);
        Restore(errors_, STDERR_FILENO);
        eventfd_write(stop_.get(), 1);  // a child may still hold the pipe open
        reader_.join();
    }
    StandardStreams(const StandardStreams&) = delete;
    StandardStreams& operator=(const StandardStreams&) = delete;

private:
    static void FlushBuffers() {
        std::cout.flush();
        fflush(stdout);
    }

    static void Restore(const FileDescriptor& saved, int stream) { saved ? dup2(saved.get(), stream) : close(stream); }

    void Read() {
        std::string text;
        std::array<char, 65536> buffer;
        for (bool stopping = false;;) {
            ssize_t count = read(reading_end_.get(), buffer.data(), buffer.size());
            if (count > 0) {
                text.append(buffer.data(), static_cast<size_t>(count));
                WriteLines(text);
            } else if (count == 0 || stopping) {
                break;
            } else {
                pollfd waits[] = {{reading_end_.get(), POLLIN, 0}, {stop_.get(), POLLIN, 0}};
                poll(waits, std::size(waits), -1);
                stopping = waits[1].revents != 0;
            }
        }
        if (!text.empty()) log_->write(text + "\n");
    }

    // Writes and removes the whole lines.
    void WriteLines(std::string& text) {
        size_t start = 0;
        for (size_t end; (end = text.find('\n', start)) != std::string::npos; start = end + 1) {
            log_->write(std::string_view(text).substr(start, end + 1 - start));
        }
        text.erase(0, start);
        if (text.size() < LONGEST_LINE) return;
        log_->write(text + "\n");
        text.clear();
    }

    // A library that ends the process says why just before: gives the reader time for it. Only calls that are allowed
    // in a signal handler.
    static void WaitForReader(int) {
        constexpr timespec moment = {0, 20'000'000};
        int left = 1;
        for (int i = 0; i < 50 && ioctl(abort_pipe, FIONREAD, &left) == 0 && left > 0; ++i) nanosleep(&moment, nullptr);
        nanosleep(&moment, nullptr);
    }

    static inline std::atomic<int> abort_pipe{-1};

    const std::shared_ptr<Log> log_;
    const FileDescriptor output_, errors_;  // as they were
    const FileDescriptor stop_{eventfd(0, EFD_CLOEXEC)};
    FileDescriptor reading_end_;
    struct sigaction previous_abort_ = {};
    std::thread reader_;
};

TarvelLogger::TarvelLogger(const fs::path& database_folder, std::string program) {
    // A console or a peer that goes away is an error of one write, not the end of the program.
    signal(SIGPIPE, SIG_IGN);
    // Files that are opened later must not become the standard streams.
    while (fcntl(STDERR_FILENO, F_GETFD) < 0) {
        if (open("/dev/null", O_RDWR) < 0) throw TarvelException("/dev/null cannot be opened.");
    }
    log_ = std::make_shared<Log>(database_folder, std::move(program));
    streams_ = std::make_unique<StandardStreams>(log_);
    SetPrintTarget(log_);
}

TarvelLogger::~TarvelLogger() {
    streams_.reset();
    log_->Close();
}

bool TarvelLogger::IsLong() {
    return log_is_long;
}

}  // namespace tarvel
