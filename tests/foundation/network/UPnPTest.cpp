#include <cstdlib>
#include <fstream>

#include "foundation/base/Exceptions.h"
#include "foundation/base/text/Text.h"
#include "foundation/network/upnp/NATPunch.h"
#include "foundation/network/upnp/ServicesUPnPManager.h"
#include "tests/support/TemporaryFolder.h"

namespace tarvel {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

// Stands in for upnpc: records each call, and answers as told. Like the real one, it reports a refusal on its standard
// output, below lines about the router.
class UPnP : public testing::Test {
protected:
    UPnP() : path_(getenv("PATH")) {
        std::ofstream(folder_ / "upnpc") << "#!/bin/sh\n"
                                            "cd '" +
                                                folder_.path().string() +
                                                "'\n"
                                                "(IFS='|'; echo \"$*\") >> calls\n"
                                                "[ \"$1\" != -l ] || cat list\n"
                                                "[ \"$1\" != -e ] || [ -e refused-$6 ] || cat added\n"
                                                "[ \"$1\" != -e ] || [ ! -e refused-$6 ] || cat refused-$6\n"
                                                "[ \"$1\" != -d ] || [ ! -e refused-$2 ] || cat refused-$2\n"
                                                "cat errors >&2\n";
        std::filesystem::permissions(folder_ / "upnpc", std::filesystem::perms::owner_all);
        setenv("PATH", (folder_.path().string() + ":" + path_).c_str(), 1);
        SetMappings("");
        Write("added", "external 1.2.3.4:45871 TCP is redirected to internal 192.168.0.5:45871 (duration=86400)\n");
        Write("errors", "");
    }
    ~UPnP() override { setenv("PATH", path_.c_str(), 1); }

    void Write(const char* name, const std::string& text) { std::ofstream(folder_ / name) << text; }

    void SetMappings(const std::string& mappings) {
        Write("list",
              "upnpc : miniupnpc\nLocal LAN ip address : 192.168.0.5\nExternalIPAddress = 1.2.3.4\n"
              " i protocol exPort->inAddr:inPort description remoteHost leaseTime\n" +
                  mappings + "GetGenericPortMappingEntry() returned 713 (SpecifiedArrayIndexInvalid)\n 7 no\n");
    }

    std::vector<std::string> TakeCalls() {
        std::ifstream file(folder_ / "calls");
        std::string text(std::istreambuf_iterator<char>(file), {});
        std::filesystem::remove(folder_ / "calls");
        return DeserialiseNewlinedTexts(text);
    }

private:
    test::TemporaryFolder folder_;
    std::string path_;
};

template <class Work>
std::string ErrorOf(Work work) {
    try {
        work();
    } catch (const TarvelException& error) {
        return std::string(error.GetKind()) + ": " + error.what();
    }
    return "";
}

TEST_F(UPnP, ReadsTheListOfMappings) {
    SetMappings(
        "  0 TCP 45900->fe80::1:2:45871   'it's 'mine' at: 1' '' 3600\n 1 UDP  53->192.168.0.9:5353 '' 'host' 0\n");
    auto mappings = GetUPnPMappings();
    ASSERT_EQ(mappings.size(), 2);
    EXPECT_EQ(mappings[0].internal_client, "fe80::1:2");
    EXPECT_EQ(mappings[0].internal_port, 45871);
    EXPECT_EQ(mappings[0].external_port, 45900);
    EXPECT_EQ(mappings[0].description, "it's 'mine' at: 1");
    EXPECT_EQ(mappings[0].lease_time, 3600);
    EXPECT_EQ(mappings[1].protocol, "UDP");
    EXPECT_EQ(mappings[1].description, "");

    SetMappings("0 TCP nonsense\n");
    EXPECT_THAT(ErrorOf(GetUPnPMappings), HasSubstr("Problem while trying to parse UPnP mappings:\n\n"));
    Write("list", "");
    EXPECT_THAT(ErrorOf(GetUPnPMappings), HasSubstr("Problem while trying to parse UPnP mappings:\n\n"));
    Write("errors", "No IGD found\n");
    EXPECT_EQ(ErrorOf(GetUPnPMappings),
              "TarvelException: Problem while trying to fetch UPnP mappings:\n\nNo IGD found\n");
}

TEST_F(UPnP, AsksForTheExternalAddressOnceADay) {
    Write("list", "nothing here\n");
    EXPECT_THAT(ErrorOf(GetExternalIP), HasSubstr("Could not parse external IP!"));
    SetMappings("");
    TakeCalls();
    EXPECT_EQ(GetExternalIP(), "1.2.3.4");
    EXPECT_EQ(GetExternalIP(), "1.2.3.4");
    EXPECT_THAT(TakeCalls(), ElementsAre("-l"));
}

TEST_F(UPnP, AddingAMapping) {
    auto add = [] { AddUPnPMapping("192.168.0.5", 45871, 45900, "TCP", "a b", 60); };
    EXPECT_EQ(ErrorOf(add), "");
    EXPECT_THAT(TakeCalls(), ElementsAre("-e|a b|-a|192.168.0.5|45871|45900|TCP|60"));
    Write("added", "external x.x.x.x:45900 TCP is redirected to internal 192.168.0.5:45871\n");
    EXPECT_EQ(ErrorOf(add),
              "FirewallException: The UPnP mapping of 192.168.0.5:45871->external:45900 already exists as a port "
              "forward. If this UPnP mapping is automatic, please disable it.");
    Write("added", "upnpc\nAddPortMapping(45900, 45871, 192.168.0.5) failed with code 501 (UnknownError)\n");
    EXPECT_THAT(ErrorOf(add),
                StartsWith("FirewallException: Problem while trying to add UPnP mapping: AddPortMapping(45900, 45871, "
                           "192.168.0.5) failed with code 501 (UnknownError)\n\nupnpc\nAddPort"));
    Write("added", "upnpc\nAddPortMapping(45900, 45871, 192.168.0.5) failed with code 718 (ConflictInMappingEntry)\n");
    EXPECT_THAT(ErrorOf(add), HasSubstr("192.168.0.5) failed with code 718 (ConflictInMappingEntry)\n\n"));
}

TEST_F(UPnP, RemovingAMapping) {
    auto remove = [] { RemoveUPnPMapping(45900, "TCP"); };
    EXPECT_EQ(ErrorOf(remove), "");
    EXPECT_THAT(TakeCalls(), ElementsAre("-d|45900|TCP"));
    Write("refused-45900", "upnpc\nUPNP_DeletePortMapping() failed with code : 714\n");
    EXPECT_THAT(ErrorOf(remove), HasSubstr("remove UPnP mapping: UPNP_DeletePortMapping() failed with code : 714\n"));
}

TEST_F(UPnP, MappingsFollowTheServices) {
    const std::string add = "-e|tarvel tag repository at 192.168.0.5:45871|-a|192.168.0.5|45871|45900|TCP|86400";
    const UPnPService open = {TAG_REPOSITORY, 45871, 45900}, closed = {TAG_REPOSITORY, 45871, std::nullopt},
                      other = {FILE_REPOSITORY, 45872, std::nullopt};
    ServicesUPnPManager manager({closed, other}, [] { return "192.168.0.5"; });
    manager.RefreshUPnP();
    EXPECT_THAT(TakeCalls(), IsEmpty());  // nobody wants a mapping

    manager.SetServices({open, other});
    EXPECT_THAT(TakeCalls(), ElementsAre("-l", add));

    // Another machine's mapping is none of ours; the right one is renewed without a gap, stale ones go.
    SetMappings(
        "0 TCP 45900->192.168.0.5:45871 '' '' 9\n1 TCP 45901->192.168.0.5:45872 '' '' 9\n"
        "2 TCP 45902->192.168.0.6:45871 '' '' 9\n3 TCP 45903->192.168.0.5:45871 '' '' 9\n");
    manager.RefreshUPnP();
    EXPECT_THAT(TakeCalls(), ElementsAre("-l", "-d|45901|TCP", "-d|45903|TCP", add));

    SetMappings("0 TCP 45900->192.168.0.5:45871 '' '' 9\n");
    manager.SetServices({open});
    EXPECT_THAT(TakeCalls(), ElementsAre("-l", "-d|45900|TCP", add));

    // A service that was switched off no longer has its port, but the router still has the mapping.
    manager.SetServices({{TAG_REPOSITORY, std::nullopt, 45900}, other});
    EXPECT_THAT(TakeCalls(), ElementsAre("-l", "-d|45900|TCP"));

    Write("errors", "No router\n");
    manager.SetServices({open});
    EXPECT_NO_THROW(manager.RefreshUPnP());
}

TEST_F(UPnP, ARefusedPortLeavesTheOthersTheirs) {
    ServicesUPnPManager manager({}, [] { return "192.168.0.5"; });
    SetMappings("0 TCP 45901->192.168.0.5:45871 '' '' 9\n");
    Write("refused-45901", "UPNP_DeletePortMapping() failed with code : 606\n");
    Write("refused-45902", "AddPortMapping(45902, 45872, 192.168.0.5) failed with code 718 (ConflictInMappingEntry)\n");
    EXPECT_THAT(ErrorOf([&] {
                    manager.SetServices({{SERVER_ADMIN, 45870, 45900},
                                         {TAG_REPOSITORY, 45871, std::nullopt},
                                         {FILE_REPOSITORY, 45872, 45902},
                                         {FILE_REPOSITORY, 45873, 45903}});
                }),
                HasSubstr("code : 606"));
    EXPECT_THAT(TakeCalls(),
                ElementsAre("-l", "-d|45901|TCP", HasSubstr("|45900|"), HasSubstr("|45902|"), HasSubstr("|45903|")));
}

TEST_F(UPnP, LocalAddressIsNoLoopback) {
    std::string error = ErrorOf([] { EXPECT_THAT(GetLocalIP(), testing::Not(StartsWith("127."))); });
    EXPECT_THAT(error, testing::AnyOf("", HasSubstr("no local network")));  // a build machine may have none
}

}  // namespace
}  // namespace tarvel
