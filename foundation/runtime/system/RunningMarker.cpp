#include "foundation/runtime/system/RunningMarker.h"

#include <fcntl.h>
#include <fstream>
#include <sstream>
#include <sys/file.h>
#include <unistd.h>

#include <fmt/format.h>

#include "foundation/base/text/Print.h"
#include "foundation/runtime/system/FileDescriptor.h"
#include "foundation/runtime/system/Machine.h"
#include "foundation/runtime/system/TemporaryFiles.h"

namespace tarvel {

namespace fs = std::filesystem;

namespace {

struct MarkedProcess {
    int64_t id = 0;
    uint64_t created = 0;  // ticks since the machine started: a corrected clock does not change them
    bool operator==(const MarkedProcess&) const = default;
};

fs::path GetMarkerPath(const fs::path& folder, std::string_view program) {
    return folder / (std::string(program) + "_running");
}

std::string GetProcessFolder(int64_t id) {
    return fmt::format("/proc/{}/", id);
}

std::optional<MarkedProcess> FindProcess(int64_t id) {
    std::string line;
    std::getline(std::ifstream(GetProcessFolder(id) + "stat"), line);
    // The program's name, in brackets, may hold anything. The state and 18 numbers follow it.
    size_t end_of_name = line.rfind(')');
    if (end_of_name == std::string::npos) return std::nullopt;
    std::istringstream fields(line.substr(end_of_name + 1));
    std::string state, skipped;
    fields >> state;
    for (int i = 0; i < 18; ++i) fields >> skipped;
    MarkedProcess process{id};
    if (!(fields >> process.created) || state == "Z" || state == "X") return std::nullopt;
    return process;
}

// Another one for each start of the machine. After a power cut, a machine may start just as before, and give another
// process the same id at the same time. Empty if unknown.
std::string GetStartOfMachine() {
    std::string id;
    std::ifstream("/proc/sys/kernel/random/boot_id") >> id;
    return id;
}

// The process that the marker names, if it is alive.
std::optional<MarkedProcess> FindMarkedProcess(const fs::path& folder, std::string_view program) {
    std::ifstream marker(GetMarkerPath(folder, program));
    MarkedProcess process;
    if (!(marker >> process.id >> process.created) || process.id <= 0) return std::nullopt;
    std::string machine, start;  // older markers have no start, or neither
    const std::string current_start = GetStartOfMachine();
    if (marker >> machine >> start && !current_start.empty() && start != current_start) return std::nullopt;
    return FindProcess(process.id) == process ? std::optional(process) : std::nullopt;
}

// The listening sockets in a table as in /proc/PID/net/tcp: port by socket number.
void ReadListeningSockets(const std::string& table_path, std::map<std::string, int>& ports) {
    std::ifstream table(table_path);
    std::string line;
    std::getline(table, line);
    while (std::getline(table, line)) {
        // Number, local address, remote address, state, queues, timer, retries, user, timeouts, socket, ...
        std::istringstream stream(line);
        std::vector<std::string> fields{std::istream_iterator<std::string>(stream), {}};
        constexpr std::string_view listening = "0A";
        if (fields.size() < 10 || fields[3] != listening) continue;
        ports[fields[9]] = std::stoi(fields[1].substr(fields[1].rfind(':') + 1), nullptr, 16);
    }
}

}  // namespace

bool RecordRunningStart(const fs::path& database_folder, std::string_view program) {
    // Held while looking and writing. Some network drives cannot lock a folder; the marker itself still counts there.
    FileDescriptor lock(open(database_folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    flock(lock.get(), LOCK_EX);

    if (IsAlreadyRunning(database_folder, program)) return false;
    if (auto process = FindProcess(getpid())) {
        TemporaryFile file = GetTempPath({}, database_folder);
        std::ofstream(file.path()) << process->id << '\n'
                                   << process->created << '\n'
                                   << GetMachineName() << '\n'
                                   << GetStartOfMachine();
        file.MoveTo(GetMarkerPath(database_folder, program));
    }
    return true;
}

void CleanRunningFile(const fs::path& database_folder, std::string_view program) {
    auto process = FindMarkedProcess(database_folder, program);
    if (!process || process->id != getpid()) return;
    std::error_code ignored;
    fs::remove(GetMarkerPath(database_folder, program), ignored);
}

bool LastShutdownWasBad(const fs::path& database_folder, std::string_view program) {
    return fs::exists(GetMarkerPath(database_folder, program));
}

bool IsAlreadyRunning(const fs::path& database_folder, std::string_view program) {
    auto process = FindMarkedProcess(database_folder, program);
    return process && process->id != getpid();
}

std::optional<std::string> FindOtherMachine(const fs::path& database_folder, std::string_view program) {
    if (FindMarkedProcess(database_folder, program)) return std::nullopt;  // this machine has got another name
    std::ifstream marker(GetMarkerPath(database_folder, program));
    MarkedProcess process;
    std::string machine;
    if (!(marker >> process.id >> process.created >> machine) || machine == GetMachineName()) return std::nullopt;
    return machine;
}

std::optional<std::vector<int>> GetSiblingProcessPorts(const fs::path& database_folder, std::string_view program) {
    auto process = FindMarkedProcess(database_folder, program);
    if (!process) return std::nullopt;
    std::string folder = GetProcessFolder(process->id);
    std::map<std::string, int> ports;
    ReadListeningSockets(folder + "net/tcp", ports);
    ReadListeningSockets(folder + "net/tcp6", ports);

    std::error_code error;
    fs::directory_iterator open_files(folder + "fd", error);
    if (error) return std::nullopt;
    std::set<int> own_ports;
    for (const auto& file : open_files) {
        std::error_code closed;
        std::string target = fs::read_symlink(file, closed);  // socket:[NUMBER]
        constexpr std::string_view prefix = "socket:[";
        if (!target.starts_with(prefix)) continue;
        auto port = ports.find(target.substr(prefix.size(), target.size() - prefix.size() - 1));
        if (port != ports.end()) own_ports.insert(port->second);
    }
    return std::vector(own_ports.begin(), own_ports.end());
}

}  // namespace tarvel
