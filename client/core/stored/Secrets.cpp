#include "client/core/stored/Secrets.h"

#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <memory>
#include <unistd.h>
#include <utility>

#include <fmt/format.h>
#include <openssl/evp.h>

#include "foundation/base/Clock.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/Mutex.h"
#include "foundation/base/model/Keys.h"
#include "foundation/runtime/system/FileCopies.h"
#include "foundation/runtime/system/FileDescriptor.h"
#include "foundation/runtime/system/Paths.h"

namespace tarvel::client {

namespace {

// The stored form is the prefix, then the nonce, the encrypted bytes and the authentication tag in hexadecimal.
constexpr std::string_view PREFIX = "aes-256-gcm:";
constexpr size_t KEY_SIZE = 32;
constexpr size_t NONCE_SIZE = 12;
constexpr size_t TAG_SIZE = 16;

class KeyFile {
public:
    void SetPath(std::filesystem::path path) {
        Lock lock(lock_);
        path_ = std::move(path);
        key_.reset();
        was_missed_ = false;
        Load();
    }

    std::optional<Bytes> Find() {
        Lock lock(lock_);
        Load();
        if (!key_) was_missed_ = true;
        return key_;
    }

    Bytes FindOrCreate() {
        Lock lock(lock_);
        Load();
        if (key_) return *key_;
        Bytes key = GenerateKey();
        if (!path_.empty()) {
            // Some of a damaged key may still be of use, so it is never overwritten.
            if (std::filesystem::exists(path_)) {
                std::filesystem::rename(path_, fmt::format("{}.unreadable-{}", path_.string(), GetNow()));
            }
            WriteFile(path_, key);
        }
        return key_.emplace(std::move(key));
    }

    bool TakeWasMissed() {
        Lock lock(lock_);
        return std::exchange(was_missed_, false);
    }

private:
    // No key: the file is missing or damaged. Throws when its drive does not give it, as another key would replace it.
    void Load() REQUIRES(lock_) {
        if (key_ || path_.empty()) return;
        MakeFilePrivate(path_);
        const FileDescriptor file(open(path_.c_str(), O_RDONLY | O_CLOEXEC));
        if (!file && errno == ENOENT) return;
        char content[KEY_SIZE + 1];
        const ssize_t size = file ? read(file.get(), content, sizeof content) : -1;
        if (size < 0) {
            throw TarvelException(fmt::format(
                "The key to your saved passwords, {}, could not be read ({}). Nothing was changed. Please start the "
                "client again. If that does not help, check the drive. As a last resort, move that file away: the "
                "client then starts without the passwords, and you can enter them again.",
                path_.string(), strerror(errno)));
        }
        if (size == KEY_SIZE) key_.emplace(content, KEY_SIZE);
    }

    Mutex lock_;
    std::filesystem::path path_ GUARDED_BY(lock_);
    std::optional<Bytes> key_ GUARDED_BY(lock_);
    bool was_missed_ GUARDED_BY(lock_) = false;
};

KeyFile& GetKeyFile() {
    static KeyFile file;
    return file;
}

// Encrypting fills `tag`; decrypting checks it. Returns std::nullopt on failure.
std::optional<std::string> RunCipher(bool encrypt, const Bytes& key, const Bytes& nonce, const Bytes& input,
                                     std::string& tag) {
    std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> owner(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    EVP_CIPHER_CTX* cipher = owner.get();
    std::string output(input.size(), '\0');
    auto* out = reinterpret_cast<unsigned char*>(output.data());
    int length = 0;
    const bool succeeded =
        cipher && EVP_CipherInit_ex(cipher, EVP_aes_256_gcm(), nullptr, key.udata(), nonce.udata(), encrypt) == 1 &&
        EVP_CipherUpdate(cipher, out, &length, input.udata(), static_cast<int>(input.size())) == 1 &&
        (encrypt || EVP_CIPHER_CTX_ctrl(cipher, EVP_CTRL_GCM_SET_TAG, TAG_SIZE, tag.data()) == 1) &&
        EVP_CipherFinal_ex(cipher, out + length, &length) == 1 &&
        (!encrypt || EVP_CIPHER_CTX_ctrl(cipher, EVP_CTRL_GCM_GET_TAG, TAG_SIZE, tag.data()) == 1);
    if (!succeeded) return std::nullopt;
    return output;
}

}  // namespace

void SetSecretsKeyPath(std::filesystem::path path) {
    GetKeyFile().SetPath(std::move(path));
}

std::string ProtectSecret(std::string_view secret) {
    const Bytes nonce(GenerateKey().data(), NONCE_SIZE);
    std::string tag(TAG_SIZE, '\0');
    const auto encrypted = RunCipher(true, GetKeyFile().FindOrCreate(), nonce, Bytes(std::string(secret)), tag);
    if (!encrypted) throw TarvelException("Could not encrypt a secret!");
    return fmt::format("{}{}{}", PREFIX, nonce.ToHex(), Bytes(*encrypted + tag).ToHex());
}

std::optional<std::string> RevealSecret(std::string_view stored) {
    if (!IsProtectedSecret(stored)) return std::string(stored);
    Bytes sealed;
    try {
        sealed = Bytes::FromHex(stored.substr(PREFIX.size()));
    } catch (const SerialisationException&) {
        return std::nullopt;
    }
    const std::optional<Bytes> key = GetKeyFile().Find();
    if (!key || sealed.size() < NONCE_SIZE + TAG_SIZE) return std::nullopt;
    std::string tag = sealed.str().substr(sealed.size() - TAG_SIZE);
    return RunCipher(false, *key, Bytes(sealed.data(), NONCE_SIZE),
                     Bytes(sealed.data() + NONCE_SIZE, sealed.size() - NONCE_SIZE - TAG_SIZE), tag);
}

bool ReplaceMissingSecretsKey() {
    if (!GetKeyFile().TakeWasMissed()) return false;
    GetKeyFile().FindOrCreate();
    return true;
}

bool IsProtectedSecret(std::string_view stored) {
    return stored.starts_with(PREFIX);
}

}  // namespace tarvel::client
