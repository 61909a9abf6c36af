#include <thread>

#include <gmock/gmock.h>

#include "client/core/RegisterCoreObjects.h"
#include "client/core/options/ClientOptions.h"
#include "foundation/base/serialisation/RegisterBaseObjects.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/runtime/system/Paths.h"

namespace tarvel::client {
namespace {

class ClientOptionsTest : public testing::Test {
protected:
    ClientOptionsTest() {
        RegisterBaseObjects();
        RegisterCoreObjects();
    }

    // The options as another version, or another hand, has stored them.
    static std::shared_ptr<ClientOptions> Load(int version, const SerialisableDictionary& families) {
        return CreateFromSerialisableTuple<ClientOptions>(
            ToJsonList(SERIALISABLE_TYPE_CLIENT_OPTIONS, version, families.GetSerialisableTuple()));
    }
    static SerialisablePtr MakeDictionary(const auto& key, const auto& value) {
        auto dictionary = std::make_shared<SerialisableDictionary>();
        dictionary->Set(key, value);
        return dictionary;
    }
};

TEST_F(ClientOptionsTest, EverythingThatIsSetIsStored) {
    ClientOptions options;
    options.FlipBoolean("show_namespaces");
    options.SetInteger("network_timeout", 77);
    options.SetNoneableInteger("num_recent_tags", std::nullopt);
    options.SetString("namespace_connector", "|");
    options.SetString("namespace_connector", "");  // ignored
    options.SetNoneableString("backup_path", "/backup");
    options.SetStringList("favourite_tags", {"a", "b"});
    options.SetKeyList("default_neighbouring_txt_tag_service_keys", {Bytes("k")});
    options.SetColour(COLOUR_MEDIA_TEXT, "darkmode", {1, 2, 3});
    options.SetString("current_colourset", "darkmode");
    FrameLocation location = options.GetFrameLocation("main_gui");
    location.last_size = {{1000, 900}};
    location.default_gravity = {0.5, -1};
    options.SetFrameLocation("main_gui", location);
    options.SetMimeLaunch(IMAGE_JPEG, "gimp %path%");
    MediaViewOptions view = options.GetMediaViewOptions(VIDEO_MP4);
    view.zoom.exact_zooms_only = false;
    options.SetMediaViewOptions(VIDEO_MP4, view);
    options.SetDefaultSort(std::make_shared<MediaSort>(SORT_FILES_BY_WIDTH, SORT_DESC));
    options.SetSuggestedTagsFavourites(Bytes("k"), {"b", "a"});
    options.SetDefaultWatcherCheckerOptions(std::make_shared<CheckerOptions>(1, 2, 3, CheckerOptions::Velocity{4, 5}));

    auto loaded = options.Duplicate();
    EXPECT_FALSE(loaded->GetBoolean("show_namespaces"));
    EXPECT_EQ(loaded->GetInteger("network_timeout"), 77);
    EXPECT_EQ(loaded->GetNoneableInteger("num_recent_tags"), std::nullopt);
    EXPECT_EQ(loaded->GetString("namespace_connector"), "|");
    EXPECT_EQ(loaded->GetNoneableString("backup_path"), "/backup");
    EXPECT_THAT(loaded->GetStringList("favourite_tags"), testing::ElementsAre("a", "b"));
    EXPECT_THAT(loaded->GetKeyList("default_neighbouring_txt_tag_service_keys"), testing::ElementsAre(Bytes("k")));
    EXPECT_EQ(loaded->GetColour(COLOUR_MEDIA_TEXT), (Colour{1, 2, 3}));
    EXPECT_EQ(loaded->GetFrameLocation("main_gui"), location);
    auto [frame, listed] = loaded->GetFrameLocations().at(FrameName("main_gui").GetIndex());
    EXPECT_EQ(frame.GetText(), "main_gui");
    EXPECT_EQ(listed, location);
    EXPECT_EQ(loaded->GetMimeLaunch(IMAGE_JPEG), "gimp %path%");
    EXPECT_EQ(loaded->GetMediaViewOptions(VIDEO_MP4), view);
    EXPECT_TRUE(loaded->GetDefaultSort()->IsDescending());
    EXPECT_THAT(loaded->GetSuggestedTagsFavourites(Bytes("k")), testing::ElementsAre("a", "b"));
    EXPECT_EQ(loaded->GetDefaultWatcherCheckerOptions()->never_slower_than, 3);
    EXPECT_EQ(loaded->GetKey("default_gug_key"), options.GetKey("default_gug_key"));
    EXPECT_EQ(loaded->DumpToString(), options.DumpToString());
}

TEST_F(ClientOptionsTest, StoredForm) {
    auto families = CreateFromSerialisableTuple<SerialisableDictionary>(At(ClientOptions().GetSerialisableTuple(), 2));
    EXPECT_EQ(At(families->Get<JsonValue>("booleans"), "show_namespaces"), JsonValue(true));
    EXPECT_EQ(At(families->Get<JsonValue>("noneable_integers"), "forced_search_limit"), JsonValue());
    EXPECT_EQ(DumpJson(At(families->Get<JsonValue>("frame_locations"), "manage_tags_dialog")),
              R"([false, false, null, null, [-1, 1], "topleft", false, false])");
    EXPECT_EQ(DumpJson(At(families->Get<JsonValue>("keys"), "default_tag_service_search_page")),
              '"' + COMBINED_TAG_SERVICE_KEY.ToHex() + '"');
    // Those with numbers as keys, or with objects, are dictionaries.
    auto colours = families->Get<SerialisableDictionary>("colours")->Get<SerialisableDictionary>("darkmode");
    EXPECT_EQ(DumpJson(colours->Get<JsonValue>(0)), "[64, 64, 72]");
    EXPECT_EQ(DumpJson(families->Get<SerialisableDictionary>("media_view")->Get<JsonValue>(IMAGE_GIF)),
              "[0, 0, [1, 1, 2, 2, true, 4, 2]]");
    EXPECT_TRUE(families->Get<SerialisableDictionary>("misc")
                    ->Get<CheckerOptions>("default_subscription_checker_options")
                    ->never_faster_than == 86400);
}

TEST_F(ClientOptionsTest, WhatIsNotStoredOrDoesNotFitKeepsItsDefault) {
    SerialisableDictionary families;
    families.Set("booleans", JsonValue{{"advanced_mode", true}, {"show_namespaces", "a text"}, {"of the future", 1}});
    families.Set("colours", MakeDictionary("default", MakeDictionary(COLOUR_TAGS_BOX, std::vector{1, 2, 3})));
    families.Set("media_zooms", "a text");
    families.Set("family of the future", 5);

    auto options = Load(3, families)->Duplicate();
    EXPECT_TRUE(options->GetBoolean("advanced_mode"));
    EXPECT_TRUE(options->GetBoolean("show_namespaces"));
    EXPECT_TRUE(options->GetBoolean("verify_regular_https"));
    EXPECT_EQ(options->GetColour(COLOUR_TAGS_BOX), (Colour{1, 2, 3}));
    EXPECT_EQ(options->GetColour(COLOUR_MEDIA_BACKGROUND), (Colour{255, 255, 255}));
    EXPECT_EQ(options->GetMediaZooms().size(), 19);

    // An older program saves what only a newer one knows.
    EXPECT_EQ(options->GetFormerFamily("family of the future"), JsonValue(5));
    EXPECT_THAT(options->DumpToString(), testing::HasSubstr("\"of the future\": 1"));
}

TEST_F(ClientOptionsTest, UpdatesOlderVersions) {
    SetDatabaseFolder("/data/db");
    auto views = std::make_shared<SerialisableDictionary>();
    views->Set(VIDEO_MP4, JsonValue{1, 4, true, false, 0, 0});
    views->Set(TEXT_HTML, JsonValue{1, 4, true, false, 0, 0});
    SerialisableDictionary families;
    families.Set("media_view", views);
    families.Set("client_files_locations_ideal_weights",
                 ToJsonList(std::pair("/data/db/client_files", 1.0), std::pair("/elsewhere", 2.0)));
    families.Set("client_files_locations_full_size_thumbnail_override", std::nullopt);

    auto options = Load(1, families);
    EXPECT_EQ(options->GetMediaViewOptions(VIDEO_MP4).media_action, MEDIA_VIEWER_ACTION_SHOW_AS_NORMAL_PAUSED);
    EXPECT_EQ(options->GetMediaViewOptions(VIDEO_MP4).zoom, MediaViewOptions::GetDefault(VIDEO_MP4)->zoom);
    EXPECT_EQ(options->GetMediaShowAction(TEXT_HTML), MEDIA_VIEWER_ACTION_SHOW_OPEN_EXTERNALLY_BUTTON);
    EXPECT_EQ(DumpJson(options->GetFormerFamily("client_files_locations_ideal_weights")),
              R"([["client_files", 1.0], ["/elsewhere", 2.0]])");
}

TEST_F(ClientOptionsTest, NoViewerDoesWhatItCannot) {
    ClientOptions options;
    MediaViewOptions view = options.GetMediaViewOptions(APPLICATION_FLASH);
    view.media_action = view.preview_action = MEDIA_VIEWER_ACTION_SHOW_AS_NORMAL;
    options.SetMediaViewOptions(APPLICATION_FLASH, view);
    EXPECT_EQ(options.GetMediaShowAction(APPLICATION_FLASH), MEDIA_VIEWER_ACTION_SHOW_OPEN_EXTERNALLY_BUTTON);
    EXPECT_EQ(options.GetMediaViewOptions(APPLICATION_FLASH), view);
    EXPECT_EQ(options.GetPreviewShowAction(IMAGE_GIF), MEDIA_VIEWER_ACTION_SHOW_AS_NORMAL);
}

TEST_F(ClientOptionsTest, ThreadsSeeEachChangeWhole) {
    ClientOptions options, others;
    std::atomic<bool> done{false};
    std::vector<std::jthread> readers;
    for (int i = 0; i < 3; ++i) {
        readers.emplace_back([&] {
            while (!done) {
                const std::string connector = options.GetString("namespace_connector");
                EXPECT_TRUE(connector == ":" || connector == std::string(100, '-')) << connector;
                EXPECT_EQ(others.GetInteger("network_timeout"), 10);
            }
        });
    }
    std::jthread flipper([&] {
        for (int i = 0; i < 501; ++i) options.FlipBoolean("advanced_mode");
    });
    for (int i = 0; i < 500; ++i) {
        options.SetString("namespace_connector", std::string(100, '-'));
        EXPECT_EQ(options.GetString("namespace_connector"), std::string(100, '-'));
        options.SetString("namespace_connector", ":");
    }
    flipper.join();
    done = true;
    EXPECT_TRUE(options.GetBoolean("advanced_mode"));
}

TEST_F(ClientOptionsTest, OptionsByName) {
    EXPECT_EQ(BooleanOption::Find("show_namespaces")->GetText(), "show_namespaces");
    EXPECT_FALSE(BooleanOption::Find("network_timeout"));
    EXPECT_EQ(IntegerOption::All().size(), std::size(INTEGER_OPTIONS));
}

}  // namespace
}  // namespace tarvel::client
