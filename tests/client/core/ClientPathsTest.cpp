#include <filesystem>
#include <fstream>
#include <sstream>
#include <sys/stat.h>

#include <gtest/gtest.h>

#include "client/core/options/ClientOptions.h"
#include "client/core/options/ClientPaths.h"
#include "client/core/options/LegacyOptions.h"
#include "foundation/base/Clock.h"
#include "tests/support/TemporaryFolder.h"

namespace tarvel::client {
namespace {

namespace fs = std::filesystem;

TEST(ClientPaths, DeletedFilesGoWhereTheUserWantsThem) {
    test::TemporaryFolder folder;
    setenv("XDG_DATA_HOME", (folder / "data").c_str(), 1);
    auto delete_file = [&](const char* name, const LegacyOptions& options, bool always_delete_fully) {
        std::ofstream(folder / name) << "text";
        DeletePath(folder / name, options, always_delete_fully);
        EXPECT_FALSE(fs::exists(folder / name));
        return fs::exists(folder / "data/Trash/files" / name);
    };
    LegacyOptions options;
    EXPECT_TRUE(delete_file("a", options, false));
    EXPECT_FALSE(delete_file("b", options, true));
    options.delete_to_recycle_bin = false;
    EXPECT_FALSE(delete_file("c", options, false));
    unsetenv("XDG_DATA_HOME");
}

TEST(ClientPaths, TheUsersBrowserGetsOneWholeAddress) {
    test::TemporaryFolder folder;
    std::ofstream(folder / "browser") << "#!/bin/sh\nprintf '%s|' \"$@\" > \"$0.tmp\"\nmv \"$0.tmp\" \"$0.txt\"\n";
    chmod((folder / "browser").c_str(), 0755);
    ClientOptions options;
    options.SetNoneableString("web_browser_path", "\"" + (folder / "browser").string() + "\" --new %path%");
    auto get_arguments = [&] {
        const fs::path record = folder / "browser.txt";
        for (int i = 0; i < 2000 && !fs::exists(record); ++i) Sleep(0.01);
        std::ostringstream text;
        text << std::ifstream(record).rdbuf();
        fs::remove(record);
        return text.str();
    };
    LaunchURLInWebBrowser("https://site/a\" --evil 'b", options);
    EXPECT_EQ(get_arguments(), "--new|https://site/a\" --evil 'b|");
    LaunchPathInWebBrowser("/help/100% of #1.html", options);
    EXPECT_EQ(get_arguments(), "--new|file:///help/100%25%20of%20%231.html|");
    LaunchPathInWebBrowser("/help #2/a.html#top", options);
    EXPECT_EQ(get_arguments(), "--new|file:///help%20%232/a.html#top|");
}

}  // namespace
}  // namespace tarvel::client
