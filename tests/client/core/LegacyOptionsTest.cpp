#include <gmock/gmock.h>

#include "client/core/options/LegacyOptions.h"

namespace tarvel::client {
namespace {

TEST(LegacyOptions, StoredAsYaml) {
    LegacyOptions options;
    options.password = Bytes("\x80\xff\x00q", 4);
    options.namespace_colours[std::nullopt] = {1, 2, 3};
    options.rating_dialog_position = {true, {{5, 6}}};

    YamlValue stored = ParseYaml(DumpYaml(options.ToYaml()));
    EXPECT_EQ(stored, options.ToYaml());
    LegacyOptions loaded = LegacyOptions::FromYaml(stored);
    EXPECT_EQ(loaded.password, options.password);
    EXPECT_EQ(loaded.GetNamespaceColour("no such"), (Colour{1, 2, 3}));
    EXPECT_EQ(loaded.GetNamespaceColour(""), (Colour{0, 111, 250}));
    EXPECT_EQ(loaded.rating_dialog_position, options.rating_dialog_position);
    EXPECT_EQ(std::get<0>(loaded.file_system_predicates.num_pixels), "≈");
    EXPECT_EQ(loaded.default_tag_repository, DEFAULT_LOCAL_TAG_SERVICE_KEY);
}

TEST(LegacyOptions, MissingAndOddValues) {
    LegacyOptions options =
        LegacyOptions::FromYaml(ParseYaml("{hpos: 5, trash_max_age: null, vpos: text, of the future: 1}"));
    EXPECT_EQ(options.hpos, 5);
    EXPECT_EQ(options.trash_max_age, std::nullopt);
    EXPECT_EQ(options.vpos, 700);
    EXPECT_EQ(options.sort_by.size(), 2);
    EXPECT_EQ(options.ToYaml().Get<int>("of the future"), 1);
}

}  // namespace
}  // namespace tarvel::client
