#include "foundation/base/serialisation/Serialisable.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstring>
#include <libdeflate.h>
#include <lz4.h>
#include <zlib.h>

#include <fmt/format.h>

namespace tarvel {

namespace {

constexpr int NUM_TYPES = 79;

// As small as the best level of zlib itself, in a tenth of its time.
constexpr int COMPRESSION_LEVEL = 4;

// Written while the program starts, only read afterwards.
std::array<std::atomic<SerialisableFactory>, NUM_TYPES>& Registry() {
    static std::array<std::atomic<SerialisableFactory>, NUM_TYPES> registry{};
    return registry;
}

// Both return nothing when the bytes are not of their kind.
std::optional<std::string> DecompressZlib(const Bytes& bytes, size_t max_size) {
    z_stream stream{};
    if (inflateInit(&stream) != Z_OK) throw std::bad_alloc();
    std::unique_ptr<z_stream, decltype(&inflateEnd)> guard(&stream, inflateEnd);
    stream.next_in = const_cast<Bytef*>(bytes.udata());
    stream.avail_in = static_cast<uInt>(bytes.size());
    std::string text;
    int result = Z_OK;
    while (result == Z_OK) {
        size_t done = text.size();
        if (done > max_size) throw SerialisationException("The packed data is too large!");
        size_t room = std::min(std::max(done, bytes.size() * 4 + 1024), size_t{1} << 28);
        text.resize(done + room);
        stream.next_out = reinterpret_cast<Bytef*>(text.data() + done);
        stream.avail_out = static_cast<uInt>(room);
        result = inflate(&stream, Z_NO_FLUSH);
        text.resize(done + room - stream.avail_out);
        if (result == Z_OK && stream.avail_in == 0 && stream.avail_out > 0) return std::nullopt;  // cut short
    }
    if (result != Z_STREAM_END) return std::nullopt;
    if (text.size() > max_size) throw SerialisationException("The packed data is too large!");
    return text;
}

std::optional<std::string> DecompressLz4(const Bytes& bytes, size_t max_size) {
    if (bytes.size() < 5) return std::nullopt;
    const unsigned char* data = bytes.udata();
    size_t size = data[0] | data[1] << 8 | data[2] << 16 | static_cast<size_t>(data[3]) << 24;
    size_t packed = bytes.size() - 4;
    // The stored size is only a claim: a block never unpacks to more than 255 times its length.
    if (size > packed * 255 || size > static_cast<size_t>(LZ4_MAX_INPUT_SIZE)) return std::nullopt;
    if (size > max_size) throw SerialisationException("The packed data is too large!");
    std::string text(size, '\0');
    int written = LZ4_decompress_safe(bytes.data() + 4, text.data(), static_cast<int>(packed), static_cast<int>(size));
    if (written < 0 || static_cast<size_t>(written) != size) return std::nullopt;
    return text;
}

}  // namespace

Bytes CompressText(std::string_view text) {
    std::unique_ptr<libdeflate_compressor, decltype(&libdeflate_free_compressor)> compressor(
        libdeflate_alloc_compressor(COMPRESSION_LEVEL), libdeflate_free_compressor);
    if (!compressor) throw std::bad_alloc();
    std::string packed(libdeflate_zlib_compress_bound(compressor.get(), text.size()), '\0');
    packed.resize(libdeflate_zlib_compress(compressor.get(), text.data(), text.size(), packed.data(), packed.size()));
    packed.shrink_to_fit();
    return Bytes(std::move(packed));
}

std::string DecompressText(const Bytes& bytes, size_t max_size) {
    if (bytes.size() > size_t{1} << 31) throw SerialisationException("The packed data is too large!");
    if (auto text = DecompressZlib(bytes, max_size)) return *std::move(text);
    if (auto text = DecompressLz4(bytes, max_size)) return *std::move(text);
    throw SerialisationException("The data is not packed in a known way!");
}

JsonValue SerialisableBase::GetSerialisableTuple() const {
    JsonList tuple;
    tuple.reserve(3);
    tuple.push_back(GetSerialisableType());
    tuple.push_back(GetSerialisableVersion());
    tuple.push_back(GetSerialisableInfo());
    return tuple;
}

JsonValue SerialisableBaseNamed::GetSerialisableTuple() const {
    JsonList tuple;
    tuple.reserve(4);
    tuple.push_back(GetSerialisableType());
    tuple.emplace_back(std::string_view(name_));
    tuple.push_back(GetSerialisableVersion());
    tuple.push_back(GetSerialisableInfo());
    return tuple;
}

std::string SerialisableBase::DumpToString() const {
    return DumpJson(GetSerialisableTuple());
}

Bytes SerialisableBase::DumpToNetworkBytes() const {
    return CompressText(DumpToString());
}

std::pair<int, JsonValue> SerialisableBase::UpdateSerialisableInfo(int version, JsonValue) {
    throw SerialisationException(
        fmt::format("Cannot read version {} of a {}!", version, GetSerialisableTypeName(GetSerialisableType())));
}

void SerialisableBase::InitialiseFromSerialisableInfo(int version, const JsonValue& info) {
    if (version >= GetSerialisableVersion()) {
        DoInitialiseFromSerialisableInfo(info);
        return;
    }
    JsonValue upgraded = info;
    while (version < GetSerialisableVersion()) {
        auto [next_version, next_info] = UpdateSerialisableInfo(version, std::move(upgraded));
        if (next_version <= version) throw SerialisationException("An upgrade step led nowhere!");
        version = next_version;
        upgraded = std::move(next_info);
    }
    DoInitialiseFromSerialisableInfo(upgraded);
}

SerialisablePtr SerialisableBase::Duplicate() const {
    return CreateFromSerialisableTuple(GetSerialisableTuple());
}

void SerialisableBaseNamed::SetNonDupeName(const std::set<std::string>& taken_names) {
    SetName(GetNonDupeName(GetName(), taken_names));
}

SerialisablePtr CreateFromSerialisableTuple(const JsonValue& value) {
    const JsonList& tuple = AsList(value);
    if (tuple.size() != 3 && tuple.size() != 4) {
        throw SerialisationException(fmt::format("An object needs 3 or 4 elements, not {}!", tuple.size()));
    }
    bool named = tuple.size() == 4;
    int type = FromJson<int>(tuple[0]);
    SerialisableFactory factory =
        type >= 0 && type < NUM_TYPES ? Registry()[static_cast<size_t>(type)].load() : nullptr;
    if (!factory) throw SerialisationException(fmt::format("There is no object of type {}!", type));
    SerialisablePtr object = factory(named ? FromJson<std::string>(tuple[1]) : std::string());
    if (named != (dynamic_cast<const SerialisableBaseNamed*>(object.get()) != nullptr)) {
        throw SerialisationException(std::string("A ") + GetSerialisableTypeName(type) +
                                     (named ? " has no name!" : " needs a name!"));
    }
    object->InitialiseFromSerialisableInfo(FromJson<int>(tuple[tuple.size() - 2]), tuple.back());
    return object;
}

SerialisablePtr CreateFromString(std::string_view text) {
    return CreateFromSerialisableTuple(ParseJson(text));
}

SerialisablePtr CreateFromNetworkBytes(const Bytes& bytes, const NetworkBytesLimits& limits) {
    return CreateFromSerialisableTuple(ParseJson(DecompressText(bytes, limits.max_unpacked_size), limits.json));
}

void RegisterSerialisable(int type, SerialisableFactory factory) {
    if (type <= SERIALISABLE_TYPE_BASE_NAMED || type >= NUM_TYPES) {
        throw SerialisationException(fmt::format("No class can have the type {}!", type));
    }
    SerialisableFactory registered = nullptr;
    if (!Registry()[static_cast<size_t>(type)].compare_exchange_strong(registered, factory) && registered != factory) {
        throw SerialisationException(
            fmt::format("There are two classes for the type \"{}\"!", GetSerialisableTypeName(type)));
    }
}

std::string GetNonDupeName(const std::string& name, const std::set<std::string>& taken_names) {
    std::string result = name;
    for (int i = 1; taken_names.contains(result); ++i) result = fmt::format("{} ({})", name, i);
    return result;
}

}  // namespace tarvel
