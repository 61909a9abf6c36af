#pragma once

namespace tarvel::test {

// What every test program's main function calls first. Afterwards numbers, dates and what other programs print are the
// same on every machine, and the disks that tests mount exist for this process and its children only, so that none is
// left behind when the process is killed.
void SetUpProcess();

}  // namespace tarvel::test
