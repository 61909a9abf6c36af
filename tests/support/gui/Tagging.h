#pragma once

#include <set>
#include <string>

#include "foundation/base/Bytes.h"

// Puts tags and tag rules into the library of a TestClient, on "my tags". Each call returns when the client uses them.

namespace tarvel::test {

class TestClient;

void AddTag(TestClient& client, const std::string& tag, const std::set<Hash>& hashes);
void AddSibling(TestClient& client, const std::string& bad_tag, const std::string& good_tag);
void AddParent(TestClient& client, const std::string& child, const std::string& parent);

}  // namespace tarvel::test
