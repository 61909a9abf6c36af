#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace tarvel {

// Port mappings of the local router, through the program upnpc. Every call may take up to 30 seconds and throws when
// the router, or the program, does not do as asked. Any thread but the window's may call them.

struct UPnPMapping {
    std::string description;
    std::string internal_client;  // the address that the router sends to
    int internal_port = 0;
    int external_port = 0;
    std::string protocol;    // "TCP" or "UDP"
    int64_t lease_time = 0;  // seconds; 0 has no end
};

// The router's address on the internet. Asked once a day.
std::string GetExternalIP();

// This machine's address in the local network.
std::string GetLocalIP();

std::vector<UPnPMapping> GetUPnPMappings();

// Throws FirewallException when the port is forwarded by hand already, or when the router refuses.
void AddUPnPMapping(const std::string& internal_client, int internal_port, int external_port,
                    const std::string& protocol, const std::string& description, int64_t lease_time = 3600);

void RemoveUPnPMapping(int external_port, const std::string& protocol);

}  // namespace tarvel
