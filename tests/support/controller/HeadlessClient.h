#pragma once

#include <filesystem>
#include <functional>

#include "foundation/base/Bytes.h"

namespace tarvel::client {
class Controller;
}

namespace tarvel::test {

// A whole life of a real client without windows and daemons, in this process: boots it on the database folder, calls
// the code on a thread of its own, and closes it. What the code throws is thrown again. One client at a time.
void RunHeadlessClient(const std::filesystem::path& db_dir, const std::function<void(client::Controller&)>& code);

// Imports a new picture that differs for each seed into the running client.
Hash ImportTestPicture(int seed);

}  // namespace tarvel::test
