#include "client/gui/manage/options/pages/Pages.h"

namespace tarvel::client {

void FillConnectionPage(OptionGroup page) {
    OptionGroup general = page.Box("general");
    general.Rows({
        {"network timeout (seconds): ",
         WithToolTip(general.Spin("network_timeout", 3, 300),
                     "If a network connection cannot be made in this duration or, if once started, it experiences "
                     "uninterrupted inactivity for six times this duration, it will be abandoned.")},
        {"max number of simultaneous active network jobs: ", general.Spin("max_network_jobs", 1, 30)},
        {"max number of simultaneous active network jobs per domain: ",
         general.Spin("max_network_jobs_per_domain", 1, 5)},
        {"BUGFIX: verify regular https traffic:", general.Tick("verify_regular_https")},
    });

    // libcurl always speaks SOCKS.
    OptionGroup proxy = page.Box("proxy settings");
    proxy.Note(
        "Enter strings such as \"http://ip:port\" or \"http://user:pass@ip:port\". It should take affect immediately "
        "on dialog ok.\n\n"
        "It looks like you have socks support! You should also be able to enter (socks4 or) \"socks5://ip:port\".\n"
        "Use socks4a or socks5h to force remote DNS resolution, on the proxy server.",
        860);
    proxy.Rows({
        {"http: ", proxy.NoneableText("http_proxy")},
        {"https: ", proxy.NoneableText("https_proxy")},
    });
}

}  // namespace tarvel::client
