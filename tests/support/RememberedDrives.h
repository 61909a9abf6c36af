#pragma once

namespace tarvel::test {

// While one exists, all drives are as those of a network that was just cut off: the system still remembers their files,
// but nobody learns how much room they have.
class RememberedDrives {
public:
    RememberedDrives();
    ~RememberedDrives();
    RememberedDrives(const RememberedDrives&) = delete;
    RememberedDrives& operator=(const RememberedDrives&) = delete;
};

}  // namespace tarvel::test
