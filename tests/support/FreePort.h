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

// A port that nobody uses now.
inline int FindFreePort() {
    return TakenPort().Get();
}

}  // namespace tarvel::test
