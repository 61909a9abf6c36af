#include "client/downloader/domains/NetworkSessionManager.h"
#include "tests/client/downloader/domains/Registered.h"
#include "tests/support/TestClock.h"

namespace tarvel::client {
namespace {

using SessionManager = Registered;

TEST(Cookies, GoOnlyWhereTheyBelong) {
    test::TestClock clock;
    const struct {
        const char* header;  // sent by https://www.shop.co.uk/cart/view
        CookieOrigin request;
        bool sent;
    } cases[] = {
        {"a=1", {"www.shop.co.uk", "/cart/add"}, true},
        {"a=1", {"www.shop.co.uk", "/cartoon"}, false},
        {"a=1", {"img.www.shop.co.uk", "/cart"}, false},
        {"a=1; Domain=SHOP.co.uk; Path=/", {"img.shop.co.uk", "/"}, true},
        {"a=1; Domain=.shop.co.uk; Path=/", {"myshop.co.uk", "/"}, false},
        {"a=1; Domain=co.uk; Path=/", {"bank.co.uk", "/"}, false},
        {"a=1; Domain=bank.co.uk; Path=/", {"bank.co.uk", "/"}, false},
        {"a=1; Secure", {"www.shop.co.uk", "/cart", false}, false},
        {"a=1; Secure", {"www.shop.co.uk", "/cart", true}, true},
        {"a=1; Expires=Wed, 21-Oct-2015 07:28:00 GMT", {"www.shop.co.uk", "/cart"}, false},
        {"a=1; Max-Age=9223372036854775807; Expires=Wed, 21 Oct 2015 07:28:00 GMT", {"www.shop.co.uk", "/cart"}, true},
        {"a=1\r\nX: y", {"www.shop.co.uk", "/cart"}, false},
    };
    for (const auto& [header, request, sent] : cases) {
        CookieJar jar;
        jar.Receive(header, {"www.shop.co.uk", "/cart/view", true});
        EXPECT_EQ(jar.GetHeader(request), sent ? "a=1" : "") << header << " to " << request.host << request.path;
    }
    EXPECT_TRUE(CookieDomainMatches({.domain = "localhost"}, "localhost:8080"));
}

TEST(Cookies, ASiteCannotFillTheJar) {
    CookieJar jar;
    jar.SetCookie({.name = "login", .value = "1", .domain = "other.com"});
    for (int i = 0; i < 1000; ++i) jar.Receive(fmt::format("c{}=1", i), {"a.com", "/"});
    EXPECT_EQ(jar.GetCookies().size(), CookieJar::MAX_COOKIES_PER_DOMAIN + 1);
    EXPECT_EQ(jar.GetHeader({"other.com", "/"}), "login=1");
}

TEST(Cookies, AreReadFromCookiesTxt) {
    EXPECT_THAT(ParseCookiesTxt(
                    "# comment\r\n\r\n#HttpOnly_a.com\tTRUE\t/\tTRUE\t5\tid\t7\r\nb.com\tFALSE\t/x\tFALSE\t0\te\t\n"),
                testing::ElementsAre(Cookie{"id", "7", ".a.com", "/", 5, true}, Cookie{"e", "", "b.com", "/x"}));
    EXPECT_THROW(ParseCookiesTxt("[{\"name\": \"id\"}]"), ParseException);
}

TEST_F(SessionManager, DropsSessionCookiesAfterAnHourAndAtARestart) {
    test::TestClock clock;
    NetworkSessionManager manager;
    auto header = [](NetworkSessionManager& m) {
        return m.GetSessionForDomain("a.com")->cookies.GetHeader({"a.com", "/"});
    };
    for (const char* cookie : {"short=1", "long=2; Max-Age=86400"}) {
        manager.GetSessionForDomain("www.img.a.com")->cookies.Receive(cookie, {"a.com", "/"});
    }
    clock.Advance(59 * 60);
    EXPECT_EQ(header(manager), "short=1; long=2");
    EXPECT_EQ(header(*manager.Duplicate()), "long=2");
    clock.Advance(61 * 60);
    EXPECT_EQ(header(manager), "long=2");
    manager.ClearSession(NetworkContext::STATICGenerateForDomain("b.a.com"));
    EXPECT_EQ(header(manager), "");
}

TEST_F(SessionManager, AHostsCookiesHoldForAllItsPorts) {
    const auto get_header = [](NetworkSessionManager& manager, const char* domain) {
        return manager.GetSessionForDomain(domain)->cookies.GetHeader({"localhost", "/"});
    };
    NetworkSessionManager manager;
    manager.GetSessionForDomain("localhost:8080")->cookies.SetCookie({"id", "1", "localhost", "/", GetNow() + 60});
    EXPECT_EQ(get_header(manager, "localhost:9090"), "id=1");
    std::string stored = manager.DumpToString();
    stored.replace(stored.find("localhost"), 9, "localhost:8080");  // as older versions stored it
    EXPECT_EQ(get_header(*CreateFromString<NetworkSessionManager>(stored), "localhost"), "id=1");
}

TEST_F(SessionManager, APinOutlivesItsSession) {
    NetworkSessionManager manager;
    ServiceKey key("service");
    manager.GetSession(NetworkContext(NETWORK_CONTEXT_TARVEL, key));
    EXPECT_TRUE(manager.CheckOrPinCertificate(key, Bytes("first")));
    manager.ClearSession(NetworkContext(NETWORK_CONTEXT_TARVEL, key));
    auto stored = manager.Duplicate();
    EXPECT_TRUE(stored->GetNetworkContexts().empty());
    EXPECT_FALSE(stored->CheckOrPinCertificate(key, Bytes("second")));

    auto unreadable = CreateFromString<NetworkSessionManager>(R"([46, 1, [[[47, 2, [2, "a.com"]], "8003"]]])");
    EXPECT_TRUE(unreadable->GetNetworkContexts().empty());
}

}  // namespace
}  // namespace tarvel::client
