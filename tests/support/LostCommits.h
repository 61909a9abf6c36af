#pragma once

namespace tarvel::test {

// Makes the next commits of this process's databases fail and lose their transactions, as when a network drive is cut
// off.
void LoseCommits(int number);

}  // namespace tarvel::test
