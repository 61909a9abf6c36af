#pragma once

namespace tarvel::test {

// While one exists, all drives are as those of a network, and work.
class NetworkDrives {
public:
    NetworkDrives();
    ~NetworkDrives();
    NetworkDrives(const NetworkDrives&) = delete;
    NetworkDrives& operator=(const NetworkDrives&) = delete;
};

}  // namespace tarvel::test
