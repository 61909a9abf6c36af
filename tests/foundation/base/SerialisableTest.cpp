#include <lz4.h>

#include <gtest/gtest.h>

#include "foundation/base/serialisation/RegisterBaseObjects.h"
#include "foundation/base/serialisation/Serialisable.h"
#include "foundation/base/serialisation/SerialisableBytesDictionary.h"
#include "foundation/base/serialisation/SerialisableDictionary.h"
#include "foundation/base/serialisation/SerialisableList.h"

namespace tarvel {
namespace {

// Named, at its third version: 1 held one number, 2 a list of one, 3 a list and a nested object.
class Album : public SerialisableNamed<Album, SERIALISABLE_TYPE_SHORTCUT_SET, 3> {
public:
    using Serialisable::Serialisable;

    std::vector<int> pages;
    std::optional<std::shared_ptr<Album>> cover;

protected:
    JsonValue GetSerialisableInfo() const override { return ToJsonList(pages, cover); }
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override { ReadJsonList(info, pages, cover); }
    std::pair<int, JsonValue> UpdateSerialisableInfo(int version, JsonValue old_info) override {
        if (version == 1) return {2, JsonList{FromJson<int>(old_info) + 1}};
        if (version == 2) return {3, ToJsonList(old_info, std::nullopt)};
        return Serialisable::UpdateSerialisableInfo(version, std::move(old_info));
    }
};

class SerialisableTest : public testing::Test {
protected:
    void SetUp() override {
        RegisterBaseObjects();
        RegisterSerialisable<Album>();
    }

    static std::shared_ptr<Album> MakeAlbum(std::string name) {
        auto album = std::make_shared<Album>(std::move(name));
        album->pages = {1, 2};
        album->cover = std::make_shared<Album>("cover");
        return album;
    }
};

TEST_F(SerialisableTest, TakesItsThreeForms) {
    auto album = MakeAlbum("días");
    EXPECT_EQ(album->DumpToString(), R"([2, "d\u00edas", 3, [[1, 2], [2, "cover", 3, [[], null]]]])");
    for (const auto& copy :
         {CreateFromString<Album>(album->DumpToString()), CreateFromNetworkBytes<Album>(album->DumpToNetworkBytes()),
          album->Duplicate(), ExpectSerialisable<Album>(album->SerialisableBase::Duplicate())}) {
        EXPECT_EQ(copy->DumpToString(), album->DumpToString());
        EXPECT_NE(*copy->cover, *album->cover);
    }
}

TEST_F(SerialisableTest, UpgradesStepByStep) {
    EXPECT_EQ(CreateFromString<Album>(R"([2, "old", 1, 6])")->pages, std::vector<int>{7});
    EXPECT_EQ(CreateFromString<Album>(R"([2, "newer", 9, [[6], null]])")->pages, std::vector<int>{6});
    EXPECT_THROW(CreateFromString(R"([2, "no such version", 0, 6])"), SerialisationException);
    EXPECT_THROW(CreateFromString(R"([2, "not that of version 1", 1, "6"])"), SerialisationException);
}

TEST_F(SerialisableTest, RefusesWhatIsNoObject) {
    for (const char* text : {
             "5",
             "[]",
             "[21, 1]",
             "[21, \"name\", 1, [], 5]",
             "[0, 1, []]",
             "[1, \"a\", 1, []]",
             "[4, 1, []]",
             "[79, 1, []]",
             "[-1, 1, []]",
             "[4294967317, 1, [[], [], [], []]]",
             "[\"21\", 1, []]",
             "[21, \"an unnamed kind\", 1, [[], [], [], []]]",
             "[2, 3, [[], null]]",
             "[2, 5, 3, [[], null]]",
             "[21, 1, [[], []]]",
             "[21, 1, [[[1]], [], [], []]]",
             "[21, 1, [[], [], [], [[1, 2]]]]",
             "[26, 1, [null]]",
             "[33, 1, [[\"0g\", null]]]",
             "[33, 1, [[1.5, null]]]",
         }) {
        EXPECT_THROW(CreateFromString(text), SerialisationException) << text;
    }
    EXPECT_THROW(CreateFromString<SerialisableList>("[21, 1, [[], [], [], []]]"), SerialisationException);
}

TEST_F(SerialisableTest, OneTypeHasOneClass) {
    struct Other : Album {
        using Album::Album;
    };
    EXPECT_THROW(RegisterSerialisable<Other>(), SerialisationException);
    EXPECT_NO_THROW(RegisterSerialisable<Album>());
}

Bytes PackLz4(std::string_view text, uint32_t claimed_size) {
    std::string packed(4 + static_cast<size_t>(LZ4_compressBound(static_cast<int>(text.size()))), '\0');
    for (size_t i = 0; i < 4; ++i) packed[i] = static_cast<char>(claimed_size >> (8 * i));
    int size = LZ4_compress_default(text.data(), packed.data() + 4, static_cast<int>(text.size()),
                                    static_cast<int>(packed.size() - 4));
    packed.resize(4 + static_cast<size_t>(size));
    return Bytes(packed);
}

TEST_F(SerialisableTest, UnpacksBothPackings) {
    std::string text = R"([21, 1, [[["a", 1]], [], [], []]])" + std::string(100000, ' ');
    auto size = static_cast<uint32_t>(text.size());
    EXPECT_EQ(DecompressText(CompressText(text)), text);
    EXPECT_EQ(DecompressText(PackLz4(text, size)), text);
    EXPECT_EQ(CreateFromNetworkBytes<SerialisableDictionary>(PackLz4(text, size))->Get<int>("a"), 1);
    EXPECT_EQ(DecompressText(CompressText("")), "");

    Bytes packed = CompressText(text);
    for (const Bytes& bytes : {Bytes(), Bytes(std::string("no")), Bytes(text), Bytes(packed.data(), packed.size() - 5),
                               PackLz4(text, size - 1), PackLz4(text, size + 1), PackLz4(text, 0xffffffff),
                               Bytes(std::string(70'000'000, 'x'))}) {  // NOLINT(bugprone-string-constructor)
        EXPECT_THROW(DecompressText(bytes), SerialisationException);
    }
    EXPECT_EQ(DecompressText(packed, text.size()), text);
    EXPECT_THROW(DecompressText(packed, text.size() - 1), SerialisationException);
    EXPECT_THROW(DecompressText(PackLz4(text, size), text.size() - 1), SerialisationException);
}

TEST_F(SerialisableTest, DictionaryHoldsDataAndObjects) {
    SerialisableDictionary dictionary;
    EXPECT_EQ(dictionary.DumpToString(), "[21, 1, [[], [], [], []]]");
    dictionary.Set(MakeAlbum("key"), 5);
    dictionary.Set("port", 45870);
    dictionary.Set("album", MakeAlbum("value"));
    dictionary.Set(7, std::optional<std::string>());
    dictionary.Set("port", 45871);
    dictionary.Set("key", Bytes(std::string("\xab")));

    auto copy = dictionary.Duplicate();
    EXPECT_EQ(copy->DumpToString(), dictionary.DumpToString());
    EXPECT_EQ(copy->Get<int>("port"), 45871);
    EXPECT_EQ(copy->Get<int>(MakeAlbum("key")), 5);
    EXPECT_EQ(copy->Get<std::optional<std::string>>(7), std::nullopt);
    EXPECT_EQ(copy->Get<Bytes>("key"), Bytes(std::string("\xab")));
    EXPECT_EQ(copy->Get<Album>("album")->GetName(), "value");
    EXPECT_EQ(copy->Get<std::optional<std::shared_ptr<Album>>>("album").value()->GetName(), "value");
    EXPECT_EQ(copy->Get<std::string>("missing", "default"), "default");

    EXPECT_THROW(copy->Get<int>("missing"), SerialisationException);
    EXPECT_THROW(copy->Get<std::string>("port", "default"), SerialisationException);
    EXPECT_THROW(copy->Get<SerialisableList>("album"), SerialisationException);
    EXPECT_THROW(copy->Get<int>("album"), SerialisationException);
    EXPECT_THROW(copy->Get<Album>("port"), SerialisationException);
    EXPECT_THROW(copy->Set("album", std::shared_ptr<Album>()), SerialisationException);

    // An older record gains what it lacks and keeps what it has.
    SerialisableDictionary older;
    older.Set("port", 1);
    older.SetMissing(dictionary);
    EXPECT_EQ(older.size(), 5u);
    EXPECT_EQ(older.Get<int>("port"), 1);
    EXPECT_TRUE(older.Remove("port"));
    EXPECT_FALSE(older.Has("port"));
}

TEST_F(SerialisableTest, BytesDictionaryKeepsKinds) {
    Bytes a(std::string("a")), b(std::string("b"));
    SerialisableBytesDictionary dictionary;
    dictionary.Set(5, a);
    dictionary.Set(b, std::vector<Bytes>{a, b});
    dictionary.Set(a, std::nullopt);
    EXPECT_EQ(dictionary.DumpToString(), R"([33, 1, [[5, "61"], ["62", ["61", "62"]], ["61", null]]])");
    auto copy = dictionary.Duplicate();
    EXPECT_EQ(copy->DumpToString(), dictionary.DumpToString());
    EXPECT_EQ(copy->Get<Bytes>(5), a);
    EXPECT_EQ(copy->Get<std::vector<Bytes>>(b), (std::vector<Bytes>{a, b}));
    EXPECT_EQ(copy->Get<std::optional<Bytes>>(a), std::nullopt);
    EXPECT_THROW(copy->Get<Bytes>(a), SerialisationException);
    EXPECT_THROW((copy->ToMap<Bytes, Bytes>()), SerialisationException);
}

TEST_F(SerialisableTest, ListKeepsOrder) {
    SerialisableList list(std::vector{MakeAlbum("b"), MakeAlbum("a")});
    auto albums = list.Duplicate()->As<Album>();
    ASSERT_EQ(albums.size(), 2u);
    EXPECT_EQ(albums[0]->GetName(), "b");
    EXPECT_EQ(albums[1]->GetName(), "a");
    list.Add(std::make_shared<SerialisableDictionary>());
    EXPECT_THROW(list.As<Album>(), SerialisationException);
}

TEST(Serialisable, FindsFreeNames) {
    EXPECT_EQ(GetNonDupeName("a", {}), "a");
    EXPECT_EQ(GetNonDupeName("a", {"a", "a (1)"}), "a (2)");
}

}  // namespace
}  // namespace tarvel
