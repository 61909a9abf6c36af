#pragma once

namespace tarvel::test {

// Keeps a port of this machine from others.
class TakenPort {
public:
    TakenPort();
    ~TakenPort();
    TakenPort(const TakenPort&) = delete;
    TakenPort& operator=(const TakenPort&) = delete;

    int Get() const { return port_; }

private:
    int socket_;
    int port_;
};

// Returns a port that nobody uses now, and that differs from the last 64 that it returned.
int FindFreePort();

}  // namespace tarvel::test
