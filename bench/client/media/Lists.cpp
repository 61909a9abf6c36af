// A page with 100,000 files of 30 tags each: the memory of their records, and how long sorting and collecting take
// beside sorting as many finished keys.

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <malloc.h>
#include <random>

#include "bench/Stopwatch.h"
#include "client/core/services/KnownServices.h"
#include "client/media/lists/MediaList.h"
#include "client/media/lists/MediaListOptions.h"
#include "tests/support/client/FakeServices.h"

namespace {

using namespace tarvel;
using namespace tarvel::client;

constexpr int NUM_FILES = 100'000;
const ServiceKey TAG_REPOSITORY_KEY{std::string(32, 'r')};

using NoServices = test::FakeServices;

std::mt19937 random_numbers(1);

int Random(int limit) {
    return std::uniform_int_distribution<>(0, limit - 1)(random_numbers);
}

MediaResultPtr MakeFile(int number) {
    std::vector<TagText> tags = {TagText::Shared("series:some series " + std::to_string(Random(3000))),
                                 TagText::Shared("page:" + std::to_string(Random(300))),
                                 TagText::Shared("title:the title of file " + std::to_string(number))};
    while (tags.size() < 30) {
        // Few tags are frequent.
        int tag = Random(1 + Random(1 + Random(100'000)));
        tags.push_back(TagText::Shared("a general tag " + std::to_string(tag)));
    }
    ServiceKeysToStatusesToTags service_keys_to_tags;
    service_keys_to_tags[TAG_REPOSITORY_KEY][CONTENT_STATUS_CURRENT] = TagSet(std::move(tags));

    auto locations = std::make_shared<LocationsManager>();
    locations->current = {{LOCAL_FILE_SERVICE_KEY, Random(1'000'000)}, {COMBINED_LOCAL_FILE_SERVICE_KEY, number}};
    locations->urls = {"https://example.com/post/" + std::to_string(number)};

    static const auto no_ratings = std::make_shared<RatingsManager>();
    static const auto no_views = std::make_shared<FileViewingStats>();
    std::string hash = std::to_string(number);
    hash.resize(32, 'h');
    FileInfoManager info{number, Hash(hash), Random(10'000'000), IMAGE_JPEG, 1 + Random(4000), 1 + Random(4000), {}, {},
                         {},     {}};
    return std::make_shared<MediaResult>(info, std::make_shared<TagsManager>(std::move(service_keys_to_tags), nullptr),
                                         locations, no_ratings, no_views);
}

template <class Key>
double MeasureFloor(const std::vector<Key>& keys) {
    std::vector<std::pair<Key, size_t>> items;
    for (const Key& key : keys) items.emplace_back(key, items.size());
    return MeasureMilliseconds([&items] { std::sort(items.begin(), items.end()); });
}

}  // namespace

int main() {
    size_t before = mallinfo2().uordblks;
    std::vector<MediaResultPtr> files;
    for (int i = 0; i < NUM_FILES; ++i) files.push_back(MakeFile(i));
    size_t bytes = (mallinfo2().uordblks - before) / NUM_FILES;
    for (const MediaResultPtr& file : files) file->GetTagsManager()->GetCombined();
    size_t with_combined = (mallinfo2().uordblks - before) / NUM_FILES;
    std::printf("record of 30 tags       %5zu bytes, %zu once its combined tags were used\n", bytes, with_combined);

    std::vector<int64_t> sizes;
    std::vector<std::string> titles;
    for (const MediaResultPtr& file : files) {
        sizes.push_back(*file->GetSize());
        titles.push_back("series:some series " + std::to_string(Random(3000)) + "page:" + std::to_string(Random(300)));
    }
    std::printf("floor: sort numbers     %7.1f ms\n", MeasureFloor(sizes));
    std::printf("floor: sort texts       %7.1f ms\n", MeasureFloor(titles));

    NoServices services;
    MediaListOptions options;
    MediaList list(services, options, COMBINED_LOCAL_FILE_SERVICE_KEY);
    std::printf("add to the list         %7.1f ms\n", MeasureMilliseconds([&] { list.AddMediaResults(files); }));
    const std::pair<const char*, MediaSort> sorts[] = {
        {"sort by size", MediaSort(SORT_FILES_BY_FILESIZE, SORT_DESC)},
        {"sort by number of tags", MediaSort(SORT_FILES_BY_NUM_TAGS)},
        {"sort by file type", MediaSort(SORT_FILES_BY_MIME)},
        {"sort by random", MediaSort(SORT_FILES_BY_RANDOM)},
        {"sort by series-page", MediaSort(MediaSort::Namespaces{"series", "page"})},
    };
    for (const auto& [name, sort] : sorts) {
        std::printf("%-23s %7.1f ms\n", name, MeasureMilliseconds([&] { list.Sort(sort); }));
    }
    MediaCollect collect;
    collect.namespaces = {"series"};
    std::printf("collect by series       %7.1f ms\n", MeasureMilliseconds([&] { list.Collect(collect); }));
    std::printf("sort the collections    %7.1f ms\n", MeasureMilliseconds([&] { list.Sort(); }));
}
