#pragma once

namespace tarvel::test {

// A port of this machine that nobody uses now.
int FindFreePort();

}  // namespace tarvel::test
