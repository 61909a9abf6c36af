#include <gmock/gmock.h>

#include "foundation/base/model/Constants.h"

using namespace tarvel;
using testing::ElementsAre;
using testing::IsEmpty;

TEST(Constants, MimeTexts) {
    EXPECT_STREQ(mime_string_lookup[IMAGE_JPEG], "image/jpg");
    for (const char* text : {"image/jpg", "image/jpe", "image/jpeg"}) {
        EXPECT_THAT(mime_enum_lookup(text), ElementsAre(IMAGE_JPEG)) << text;
    }
    EXPECT_THAT(mime_enum_lookup("video"), testing::ElementsAreArray(VIDEO));
    EXPECT_THAT(mime_enum_lookup("audio"), IsEmpty());  // a display text only
    EXPECT_STREQ(GetMimeGroupText(AUDIO), "audio");
    // What is written can be read back.
    for (const auto& [mime, text] : mime_string_lookup) EXPECT_THAT(mime_enum_lookup(text), ElementsAre(mime));
    EXPECT_FALSE(mime_string_lookup.contains(UNDETERMINED_PNG));
}

TEST(Constants, ValuesWithoutText) {
    EXPECT_FALSE(content_update_string_lookup.contains(CONTENT_UPDATE_ADVANCED));
    EXPECT_FALSE(content_update_string_lookup.contains(static_cast<ContentUpdateAction>(10)));
    EXPECT_EQ(+SERVICE_INFO_NUM_PENDING_FILES, +SERVICE_INFO_NUM_PENDING_MAPPINGS);
}
