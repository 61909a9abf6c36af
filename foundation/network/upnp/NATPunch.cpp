#include "foundation/network/upnp/NATPunch.h"

#include <algorithm>
#include <arpa/inet.h>
#include <charconv>
#include <cstring>
#include <memory>
#include <netdb.h>
#include <netinet/in.h>
#include <optional>
#include <sys/socket.h>
#include <unistd.h>

#include <fmt/format.h>

#include "foundation/base/Clock.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/Mutex.h"
#include "foundation/base/model/Constants.h"
#include "foundation/base/text/Print.h"
#include "foundation/base/text/Text.h"
#include "foundation/runtime/system/FileDescriptor.h"
#include "foundation/runtime/system/Processes.h"
#include "foundation/runtime/threads/ThreadShutdown.h"

namespace tarvel {

namespace {

constexpr std::string_view HEADER = "i protocol exPort->inAddr:inPort description remoteHost leaseTime";
constexpr int64_t EXTERNAL_IP_LIFETIME = 86400;

struct ExternalIP {
    std::string address;
    int64_t found_at;
};
Mutex external_ip_lock;
std::optional<ExternalIP> external_ip GUARDED_BY(external_ip_lock);

// The installation's own program, else the system's.
std::string FindUPnPC() {
    const char* name = PLATFORM_WINDOWS ? "upnpc_win32.exe" : PLATFORM_OSX ? "upnpc_osx" : "upnpc_linux";
    std::filesystem::path own = GetInstallation().bin_dir / name;
    std::error_code ignored;
    return std::filesystem::exists(own, ignored) ? own.string() : "upnpc";
}

ProcessResult RunUPnPC(std::vector<std::string> arguments) {
    arguments.insert(arguments.begin(), FindUPnPC());
    ProcessResult result = RunProcess(arguments, {.timeout = 30, .cancelled = IsThreadShuttingDown});
    result.output = ReplaceInvalidUTF8(result.output);
    result.errors = ReplaceInvalidUTF8(result.errors);
    return result;
}

// upnpc reports what the router refuses on standard output, below several lines about the router. That line is put in
// front of them: "…: AddPortMapping(45900, 45871, 192.168.0.5) failed with code 718 (ConflictInMappingEntry)".
template <class Exception = TarvelException>
void CheckRefusal(const std::string& problem, const std::string& output) {
    for (const std::string& line : DeserialiseNewlinedTexts(output)) {
        if (line.find("failed with code") != std::string::npos) {
            throw Exception(fmt::format("{}: {}\n\n{}", problem, line, output));
        }
    }
}

// The text before a separator, and leaves what follows it.
std::string_view CutAt(std::string_view& text, size_t at, size_t separator) {
    if (at == std::string_view::npos) throw ParseException("Unexpected line!");
    std::string_view before = text.substr(0, at);
    text.remove_prefix(at + separator);
    return before;
}

template <class Number>
Number ParseNumber(std::string_view text) {
    Number number = 0;
    auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (error != std::errc() || end != text.data() + text.size()) {
        throw ParseException(fmt::format("\"{}\" is no number!", text));
    }
    return number;
}

// As in: 0 TCP 45871->192.168.0.5:45871 'description' 'remote host' 3600
UPnPMapping ParseMapping(std::string line) {
    line.erase(std::unique(line.begin(), line.end(), [](char a, char b) { return a == ' ' && b == ' '; }), line.end());
    std::string_view rest = line;
    UPnPMapping mapping;
    CutAt(rest, rest.find(' '), 1);
    mapping.protocol = CutAt(rest, rest.find(' '), 1);
    std::string_view ports = CutAt(rest, rest.find(' '), 1);
    mapping.external_port = ParseNumber<int>(CutAt(ports, ports.find("->"), 2));
    mapping.internal_client = CutAt(ports, ports.rfind(':'), 1);
    mapping.internal_port = ParseNumber<int>(ports);
    // The description is free text, and may hold quotes and blanks itself: read what follows it from the end.
    std::string_view quoted = CutAt(rest, rest.rfind(' '), 1);
    mapping.lease_time = ParseNumber<int64_t>(rest);
    std::string_view description = CutAt(quoted, quoted.rfind("' '"), 3);
    if (!description.starts_with('\'')) throw ParseException("The description is missing!");
    mapping.description = description.substr(1);
    return mapping;
}

std::vector<UPnPMapping> ParseMappings(std::string_view output) {
    std::vector<std::string> lines = DeserialiseNewlinedTexts(output);
    auto line = std::find(lines.begin(), lines.end(), HEADER);
    if (line == lines.end()) throw ParseException("The list of mappings is missing!");
    std::vector<UPnPMapping> mappings;
    while (++line != lines.end() && line->front() >= '0' && line->front() <= '9') {
        mappings.push_back(ParseMapping(*line));
    }
    return mappings;
}

std::string ParseExternalIP(std::string_view output) {
    std::vector<std::string> lines = DeserialiseNewlinedTexts(output);
    auto header = std::find(lines.begin(), lines.end(), HEADER);
    constexpr std::string_view separator = " = ";
    size_t at = header == lines.begin() || header == lines.end() ? std::string::npos : (header - 1)->find(separator);
    if (at == std::string::npos) throw TarvelException("Could not parse external IP!");
    return (header - 1)->substr(at + separator.size());
}

std::string ToText(const in_addr& address) {
    char text[INET_ADDRSTRLEN] = {};
    inet_ntop(AF_INET, &address, text, sizeof text);
    return text;
}

bool IsLoopback(const in_addr& address) {
    return ntohl(address.s_addr) >> 24 == 127;
}

std::optional<in_addr> ResolveOwnName() {
    char name[256] = {};
    if (gethostname(name, sizeof name - 1) != 0) return std::nullopt;
    addrinfo wanted = {};
    wanted.ai_family = AF_INET;
    addrinfo* found = nullptr;
    if (getaddrinfo(name, nullptr, &wanted, &found) != 0 || !found) return std::nullopt;
    std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> owner(found, freeaddrinfo);
    return reinterpret_cast<const sockaddr_in*>(found->ai_addr)->sin_addr;
}

// The address from which this machine speaks to the outside, that is, to the router. Sends nothing.
std::optional<in_addr> FindAddressTowardsRouter() {
    FileDescriptor socket(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_port = htons(9);
    inet_pton(AF_INET, "192.0.2.1", &address.sin_addr);  // reserved for examples: outside of every network
    socklen_t size = sizeof address;
    if (connect(socket.get(), reinterpret_cast<sockaddr*>(&address), size) != 0) return std::nullopt;
    if (getsockname(socket.get(), reinterpret_cast<sockaddr*>(&address), &size) != 0) return std::nullopt;
    return address.sin_addr;
}

}  // namespace

std::string GetExternalIP() {
    {
        Lock lock(external_ip_lock);
        if (external_ip && !TimeHasPassed(external_ip->found_at + EXTERNAL_IP_LIFETIME)) return external_ip->address;
    }
    ProcessResult result = RunUPnPC({"-l"});
    if (!result.errors.empty()) {
        throw TarvelException("Problem while trying to fetch External IP:\n\n" + result.errors);
    }
    std::string address = ParseExternalIP(result.output);
    if (address == "0.0.0.0") {
        throw TarvelException(
            "Your UPnP device returned your external IP as 0.0.0.0! Try rebooting it, or overwrite it in options!");
    }
    Lock lock(external_ip_lock);
    external_ip = {address, GetNow()};
    return address;
}

std::string GetLocalIP() {
    std::optional<in_addr> address = ResolveOwnName();
    // Debian gives the own name a loopback address, which would tell the router to forward to itself.
    if (!address || IsLoopback(*address)) address = FindAddressTowardsRouter();
    if (!address || IsLoopback(*address)) throw TarvelException("This machine seems to have no local network!");
    return ToText(*address);
}

std::vector<UPnPMapping> GetUPnPMappings() {
    ProcessResult result = RunUPnPC({"-l"});
    if (!result.errors.empty()) {
        throw TarvelException("Problem while trying to fetch UPnP mappings:\n\n" + result.errors);
    }
    try {
        return ParseMappings(result.output);
    } catch (const ParseException& error) {
        Print(fmt::format("UPnP problem:\n{}\nFull response follows:\n{}", DescribeError().trace, result.output));
        throw TarvelException(std::string("Problem while trying to parse UPnP mappings:\n\n") + error.what());
    }
}

void AddUPnPMapping(const std::string& internal_client, int internal_port, int external_port,
                    const std::string& protocol, const std::string& description, int64_t lease_time) {
    const std::string internal = std::to_string(internal_port), external = std::to_string(external_port);
    ProcessResult result =
        RunUPnPC({"-e", description, "-a", internal_client, internal, external, protocol, std::to_string(lease_time)});
    auto says = [&](const std::string& text) { return result.output.find(text) != std::string::npos; };

    // upnpc writes the letters "x.x.x.x" when it finds a forward that it did not make.
    if (says(fmt::format("x.x.x.x:{} TCP is redirected to internal {}:{}", external, internal_client, internal))) {
        throw FirewallException(
            fmt::format("The UPnP mapping of {}:{}->external:{} already exists as a port forward. If this UPnP mapping "
                        "is automatic, please disable it.",
                        internal_client, internal, external));
    }
    const std::string problem = "Problem while trying to add UPnP mapping";
    if (says("UnknownError")) CheckRefusal<FirewallException>(problem, result.output);
    CheckRefusal(problem, result.output);
    if (!result.errors.empty()) throw TarvelException(fmt::format("{}:\n\n{}", problem, result.errors));
}

void RemoveUPnPMapping(int external_port, const std::string& protocol) {
    ProcessResult result = RunUPnPC({"-d", std::to_string(external_port), protocol});
    const std::string problem = "Problem while trying to remove UPnP mapping";
    CheckRefusal(problem, result.output);
    if (!result.errors.empty()) throw TarvelException(fmt::format("{}:\n\n{}", problem, result.errors));
}

}  // namespace tarvel
