// Writing and reading of large stored objects, beside what the JSON library alone needs for the same text.

#include <algorithm>
#include <chrono>
#include <cstdio>

#include <boost/json.hpp>

#include "bench/Stopwatch.h"
#include "foundation/base/serialisation/RegisterBaseObjects.h"
#include "foundation/base/serialisation/SerialisableDictionary.h"
#include "foundation/base/serialisation/SerialisableList.h"

namespace {

using namespace tarvel;

// As wide as the rows of import queues.
class Rows : public Serialisable<Rows, SERIALISABLE_TYPE_MEDIA_SORT, 1> {
public:
    std::vector<std::tuple<int64_t, std::string, int, std::optional<int64_t>>> rows;

protected:
    JsonValue GetSerialisableInfo() const override { return ToJson(rows); }
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override { rows = FromJson<decltype(rows)>(info); }
};

void Report(const char* name, const SerialisableBase& object) {
    std::string text = object.DumpToString();
    boost::json::value parsed = boost::json::parse(text);
    std::printf("%-40s %6.1f MB\n", name, static_cast<double>(text.size()) / 1e6);
    std::printf("  write  %7.1f ms    the library's serialise  %7.1f ms\n",
                MeasureMilliseconds([&] { object.DumpToString(); }, 7),
                MeasureMilliseconds([&] { boost::json::serialize(parsed); }, 7));
    std::printf("  read   %7.1f ms    the library's parse      %7.1f ms\n",
                MeasureMilliseconds([&] { CreateFromString(text); }, 7),
                MeasureMilliseconds([&] { boost::json::parse(text); }, 7));
}

}  // namespace

int main() {
    RegisterBaseObjects();
    RegisterSerialisable<Rows>();

    Rows rows;
    for (int i = 0; i < 250'000; ++i) {
        rows.rows.emplace_back(i, "https://example.com/post/" + std::to_string(i), i % 7, 1'500'000'000 + i);
    }
    Report("250,000 rows", rows);

    SerialisableList list;
    for (int i = 0; i < 100'000; ++i) {
        auto object = std::make_shared<Rows>();
        object->rows.emplace_back(i, "creator:somebody", i % 7, std::nullopt);
        list.Add(object);
    }
    Report("100,000 small objects", list);

    SerialisableDictionary dictionary;
    for (int i = 0; i < 100'000; ++i) dictionary.Set("key " + std::to_string(i), i);
    Report("a dictionary of 100,000 entries", dictionary);
}
