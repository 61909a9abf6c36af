#include "foundation/files/reading/Sha256.h"

#include <new>

#include <openssl/evp.h>

namespace tarvel {

Hash GetSHA256(const Bytes& bytes) {
    return GetSHA256(std::span(bytes.udata(), bytes.size()));
}

Hash GetSHA256(std::span<const uint8_t> bytes) {
    unsigned char digest[EVP_MAX_MD_SIZE];
    unsigned int size = 0;
    if (EVP_Digest(bytes.data(), bytes.size(), digest, &size, EVP_sha256(), nullptr) != 1) throw std::bad_alloc();
    return Hash(digest, size);
}

}  // namespace tarvel
