// Building and reading the update files of a repository, beside what packing and the JSON library alone need for them.

#include <algorithm>
#include <chrono>
#include <cstdio>

#include <boost/json.hpp>

#include "bench/Stopwatch.h"
#include "foundation/network/RegisterNetworkObjects.h"
#include "foundation/network/repository/ContentUpdate.h"

namespace {

using namespace tarvel;
using repository::ContentUpdate;

void Report(const char* name, ContentUpdate (*build)()) {
    ContentUpdate update = build();
    std::string text = update.DumpToString();
    Bytes packed = update.DumpToNetworkBytes();
    boost::json::value parsed = boost::json::parse(text);
    std::printf("%s: %zu rows, %.1f MB, packed %.1f MB\n", name, update.GetNumRows(),
                static_cast<double>(text.size()) / 1e6, static_cast<double>(packed.size()) / 1e6);
    std::printf("  build and write  %6.1f ms    the library's serialise  %6.1f ms\n",
                MeasureMilliseconds([&] { build().DumpToString(); }, 5),
                MeasureMilliseconds([&] { boost::json::serialize(parsed); }, 5));
    std::printf("  pack             %6.1f ms\n", MeasureMilliseconds([&] { CompressText(text); }, 5));
    std::printf("  unpack and read  %6.1f ms    unpack alone %6.1f ms, the library's parse  %6.1f ms\n",
                MeasureMilliseconds([&] { CreateFromNetworkBytes(packed); }, 5),
                MeasureMilliseconds([&] { DecompressText(packed); }, 5),
                MeasureMilliseconds([&] { boost::json::parse(text); }, 5));
}

// Numbers that do not pack too well.
int64_t Scatter(int64_t i) {
    return i * 2654435761 % 30'000'000;
}

ContentUpdate BuildMappings() {
    ContentUpdate update;
    for (int tag = 0; tag < 50'000; ++tag) {
        ContentUpdate::MappingsRow row{tag, {}};
        for (int i = 0; i < 5; ++i) row.second.push_back(Scatter(tag * 5 + i));
        update.AddRow({CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_ADD, std::move(row)});
    }
    return update;
}

ContentUpdate BuildFiles() {
    ContentUpdate update;
    for (int i = 0; i < 250'000; ++i) {
        update.AddRow({CONTENT_TYPE_FILES, CONTENT_UPDATE_ADD,
                       ContentUpdate::FileRow{.hash_id = i,
                                              .size = Scatter(i),
                                              .mime = IMAGE_JPEG,
                                              .timestamp = 1'500'000'000 + i,
                                              .width = Scatter(i) % 4000,
                                              .height = Scatter(i) % 3000}});
    }
    return update;
}

ContentUpdate BuildSiblings() {
    ContentUpdate update;
    for (int i = 0; i < 250'000; ++i) {
        update.AddRow({CONTENT_TYPE_TAG_SIBLINGS, CONTENT_UPDATE_ADD, ContentUpdate::TagPairRow{i, Scatter(i)}});
    }
    return update;
}

}  // namespace

int main() {
    RegisterNetworkObjects();
    Report("mappings", BuildMappings);
    Report("files", BuildFiles);
    Report("siblings", BuildSiblings);
}
