// The four digests of a file in one pass, beside each of them alone, which the system's programs compute.

#include <cstdio>

#include <openssl/evp.h>

#include "bench/Stopwatch.h"
#include "foundation/base/Clock.h"
#include "foundation/files/FileHandling.h"
#include "foundation/files/reading/InputFile.h"
#include "foundation/runtime/system/TemporaryFiles.h"

namespace {

using namespace tarvel;

constexpr int ROUNDS = 7;

void HashAlone(const std::filesystem::path& path, const EVP_MD* kind) {
    const InputFile file(path);
    std::vector<uint8_t> block(262'144);
    EVP_MD_CTX* context = EVP_MD_CTX_new();
    EVP_DigestInit_ex(context, kind, nullptr);
    size_t size = 0;
    for (int64_t offset = 0; (size = file.ReadAt(offset, block)) > 0; offset += static_cast<int64_t>(size)) {
        EVP_DigestUpdate(context, block.data(), size);
    }
    unsigned char digest[EVP_MAX_MD_SIZE];
    EVP_DigestFinal_ex(context, digest, nullptr);
    EVP_MD_CTX_free(context);
}

}  // namespace

int main() {
    const TemporaryFile file = GetTempPath();
    for (int megabytes : {1, 4, 200}) {
        std::filesystem::resize_file(file.path(), static_cast<uintmax_t>(megabytes) << 20);
        double slowest = 0;
        for (const EVP_MD* kind : {EVP_sha256(), EVP_md5(), EVP_sha1(), EVP_sha512()}) {
            const double time = MeasureMilliseconds([&] { HashAlone(file.path(), kind); }, ROUNDS);
            slowest = std::max(slowest, time);
            std::printf("%4d MB  %-10s %8.2f ms\n", megabytes, EVP_MD_get0_name(kind), time);
        }
        const double together = MeasureMilliseconds([&] { GetHashesFromPath(file.path()); }, ROUNDS);
        std::printf("%4d MB  all four   %8.2f ms, %.2f of the slowest (at most 1.2)\n", megabytes, together,
                    together / slowest);
    }
}
