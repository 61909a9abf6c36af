#include "foundation/files/FileHasher.h"

#include <barrier>
#include <system_error>
#include <thread>

#include <openssl/evp.h>

#include "foundation/base/Constants.h"
#include "foundation/base/Exceptions.h"
#include "foundation/files/InputFile.h"

namespace tarvel {

namespace {

constexpr size_t TURN_SIZE = 4 * READ_BLOCK_SIZE;  // long enough to make the threads' meetings cheap

class Digest {
public:
    explicit Digest(const EVP_MD* kind) : context_(EVP_MD_CTX_new()) {
        if (!context_ || !EVP_DigestInit_ex(context_.get(), kind, nullptr)) throw TarvelException("Cannot hash!");
    }

    void Add(std::span<const uint8_t> bytes) {
        if (!EVP_DigestUpdate(context_.get(), bytes.data(), bytes.size())) throw TarvelException("Cannot hash!");
    }

    Bytes Finish() {
        unsigned char result[EVP_MAX_MD_SIZE];
        unsigned size = 0;
        if (!EVP_DigestFinal_ex(context_.get(), result, &size)) throw TarvelException("Cannot hash!");
        return {result, size};
    }

private:
    struct Deleter {
        void operator()(EVP_MD_CTX* context) const { EVP_MD_CTX_free(context); }
    };
    std::unique_ptr<EVP_MD_CTX, Deleter> context_;
};

using Digests = std::array<Digest, 4>;

void HashInTurn(const InputFile& file, std::span<Digest> digests) {
    std::vector<uint8_t> block(std::min(READ_BLOCK_SIZE, static_cast<size_t>(file.GetSize()) + 1));
    for (int64_t offset = 0;;) {
        const size_t size = file.ReadAt(offset, block);
        for (Digest& digest : digests) digest.Add(std::span(block).first(size));
        if (size < block.size()) return;
        offset += static_cast<int64_t>(size);
    }
}

// False when there are no threads to be had; nothing is hashed then.
bool HashTogether(const InputFile& file, Digests& digests) {
    // While the threads hash one block, the next one is read into the other. An empty one ends them.
    std::vector<uint8_t> blocks[2];
    std::barrier meeting(static_cast<ptrdiff_t>(digests.size()) + 1);
    const auto hash = [&](Digest& digest) {
        for (int turn = 0;; turn ^= 1) {
            meeting.arrive_and_wait();
            if (blocks[turn].empty()) return;
            digest.Add(blocks[turn]);
        }
    };

    std::vector<std::jthread> threads;
    try {
        for (Digest& digest : digests) threads.emplace_back(hash, std::ref(digest));
    } catch (const std::system_error&) {
        for (size_t i = threads.size(); i < digests.size(); ++i) meeting.arrive_and_drop();
        meeting.arrive_and_wait();
        return false;
    }

    std::exception_ptr error;
    int64_t offset = 0;
    for (int turn = 0;; turn ^= 1) {
        auto& block = blocks[turn];
        try {
            block.resize(error ? 0 : TURN_SIZE);
            block.resize(file.ReadAt(offset, block));
        } catch (...) {
            error = std::current_exception();
            block.clear();
        }
        offset += static_cast<int64_t>(block.size());
        meeting.arrive_and_wait();
        if (block.empty()) break;
    }
    threads.clear();
    if (error) std::rethrow_exception(error);
    return true;
}

}  // namespace

Hash ComputeSHA256(std::span<const uint8_t> bytes) {
    Digest digest(EVP_sha256());
    digest.Add(bytes);
    return digest.Finish();
}

Hash ComputeSHA256(const std::filesystem::path& path) {
    Digest digest(EVP_sha256());
    HashInTurn(InputFile(path), {&digest, 1});
    return digest.Finish();
}

FileHashes ComputeFileHashes(const std::filesystem::path& path) {
    const InputFile file(path);
    Digests digests = {Digest(EVP_sha256()), Digest(EVP_md5()), Digest(EVP_sha1()), Digest(EVP_sha512())};
    const bool large = file.GetSize() > static_cast<int64_t>(READ_BLOCK_SIZE);
    if (!large || std::thread::hardware_concurrency() == 1 || !HashTogether(file, digests)) {
        HashInTurn(file, digests);
    }
    return {digests[0].Finish(), digests[1].Finish(), digests[2].Finish(), digests[3].Finish()};
}

}  // namespace tarvel
