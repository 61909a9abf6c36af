#include <algorithm>

#include "client/gui/manage/options/OptionTexts.h"
#include "client/gui/manage/options/pages/Pages.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

void FillThumbnailsPage(OptionGroup page) {
    auto* width = new SpinCtrl(page.window(), 20, 2048, page.legacy().thumbnail_dimensions.first);
    auto* height = new SpinCtrl(page.window(), 20, 2048, page.legacy().thumbnail_dimensions.second);
    page.OnCommit(
        [=](LegacyOptions& legacy) { legacy.thumbnail_dimensions = {width->GetValue(), height->GetValue()}; });

    const auto make_scroll_rate = [&page] {
        auto* rate = new TextCtrl(page.window(), page.options().GetString("thumbnail_scroll_rate"));
        page.OnCommit([rate](ClientOptions& options) {
            std::string text(Trim(rate->GetText()));
            std::ranges::replace(text, ',', '.');  // as many people write decimals
            if (ParseDecimal(text) > 0) options.SetString("thumbnail_scroll_rate", text);
        });
        return rate;
    };

    page.Rows({
        {"Thumbnail width: ", width},
        {"Thumbnail height: ", height},
        {"Thumbnail border: ", page.Spin("thumbnail_border", 0, 20)},
        {"Thumbnail margin: ", page.Spin("thumbnail_margin", 0, 20)},
        {"Generate video thumbnails this % in: ", page.Spin("video_thumbnail_percentage_in", 0, 100)},
        {"Do not scroll down on key navigation if thumbnail at least this % visible: ",
         WithToolTip(page.Spin("thumbnail_visibility_scroll_percent", 1, 99),
                     "Lower numbers will cause fewer scrolls, higher numbers more.")},
        {"EXPERIMENTAL: Scroll thumbnails at this rate per scroll tick: ", make_scroll_rate()},
        {"EXPERIMENTAL: Zoom thumbnails so they 'fill' their space: ", page.Tick("thumbnail_fill")},
    });
}

}  // namespace tarvel::client
