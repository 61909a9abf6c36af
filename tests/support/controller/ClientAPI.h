#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include <gtest/gtest.h>

#include "client/http/api/APIPermissions.h"
#include "client/media/db_actions/FileActions.h"
#include "foundation/runtime/database/TarvelDB.h"
#include "tests/support/TemporaryFolder.h"
#include "tests/support/controller/ClientProgram.h"

namespace tarvel::client {

// What curl got back.
struct HttpReply {
    int status = 0;
    std::string headers;
    std::string body;
    JsonValue json;  // null: the body is none
};

// The client program on an empty folder, with its API and its local booru switched on, and callers that know nothing of
// it but its ports and their keys.
class ClientAPI : public testing::Test {
protected:
    ClientAPI();
    static void TearDownTestSuite() { library_.reset(); }

    // Opens the library while the program does not run.
    void WithLibrary(const std::function<void(TarvelDB&)>& code);

    void Start(const char* sign = "services started");  // waits until the program prints that
    void Stop();

    // As the holder of a key; as nobody when there is none of that name.
    HttpReply Get(const std::string& key_name, const std::string& path, const JsonValue& arguments = JsonMap());
    HttpReply Post(const std::string& key_name, const std::string& path, const JsonValue& body);
    HttpReply Upload(const std::string& key_name, const std::string& path, const std::filesystem::path& file);
    static HttpReply Curl(std::vector<std::string> words);

    std::string GetURL(const std::string& path) const;

    test::TemporaryFolder folder_;
    test::TemporaryFolder files_;
    static inline int port_ = 0, booru_port_ = 0;
    static inline std::map<std::string, std::string> keys_;  // in hexadecimal
    std::optional<test::ClientProgram> program_;

private:
    void MakeLibrary();

    static inline std::optional<test::TemporaryFolder> library_;  // each test works on a copy
};

}  // namespace tarvel::client
