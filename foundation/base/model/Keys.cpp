#include "foundation/base/model/Keys.h"

#include <bit>
#include <cstdint>
#include <cstring>
#include <unistd.h>

#include "foundation/base/Exceptions.h"
#include "foundation/base/model/Constants.h"

namespace tarvel {

Bytes GenerateKey() {
    std::string key(TARVEL_KEY_LENGTH, '\0');
    if (getentropy(key.data(), key.size()) != 0) {
        throw TarvelException("The system's random source gave no key: " + std::string(std::strerror(errno)));
    }
    return Bytes(std::move(key));
}

int Get64BitHammingDistance(const Bytes& a, const Bytes& b) {
    if (a.size() != 8 || b.size() != 8) throw TarvelException("A perceptual hash has 8 bytes!");
    uint64_t first, second;
    std::memcpy(&first, a.data(), 8);
    std::memcpy(&second, b.data(), 8);
    return std::popcount(first ^ second);
}

}  // namespace tarvel
