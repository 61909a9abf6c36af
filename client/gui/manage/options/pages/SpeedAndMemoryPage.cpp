#include "client/gui/manage/options/pages/Pages.h"
#include "client/gui/widgets/inputs/BytesControls.h"
#include "client/gui/widgets/inputs/HelpRow.h"
#include "client/gui/widgets/windows/Geometry.h"
#include "foundation/base/text/HumanTexts.h"

namespace tarvel::client {
namespace {

constexpr int64_t MEGABYTE = 1 << 20;

// The spin control, followed by a text that `describe` makes of its size in bytes.
wxSizer* WithEstimate(SpinCtrl* megabytes, std::function<std::string(int64_t bytes)> describe) {
    auto* estimate = new BetterStaticText(megabytes->GetParent());
    const auto update = [=] { estimate->SetText(describe(megabytes->GetValue() * MEGABYTE)); };
    megabytes->OnChange(update);
    update();
    return Row({megabytes, estimate});
}

wxWindow* MakeDiskCacheControl(OptionGroup box) {
    auto* bytes = new NoneableBytesControl(box.window(), 256 * MEGABYTE, "do not keep db cached");
    const auto megabytes = box.options().GetNoneableInteger("disk_cache_maintenance_mb");
    bytes->SetValue(megabytes ? std::optional(*megabytes * MEGABYTE) : std::nullopt);
    return box.Bind(bytes, [](ClientOptions& options, std::optional<int64_t> value) {
        options.SetNoneableInteger("disk_cache_maintenance_mb",
                                   value ? std::optional(*value / MEGABYTE) : std::nullopt);
    });
}

void AddDiskCache(OptionGroup box) {
    box.Add(HelpRow(
        box.window(),
        "The database runs best from a drive with fast random access: some operations are up to 100 times faster from "
        "an SSD. The client therefore reads the front of its database into memory when it boots, and keeps it in your "
        "operating system's disk cache.\n\nIf you have a slow drive and a lot of memory, try 10s and 1024MB. With an "
        "SSD, 2s and 256MB are plenty. You can go as high as 8192MB, but the returns diminish.",
        "Show help regarding the disk cache."));
    box.Rows({
        {"run disk cache on boot for this long: ",
         box.NoneableSpin("disk_cache_init_period", {.none_phrase = "do not run", .min = 1, .max = 120, .unit = "s"})},
        {"regularly ensure this much of the db is in OS's disk cache: ", MakeDiskCacheControl(box)},
    });
}

void AddMediaCaches(OptionGroup box) {
    const auto describe_thumbnails = [size = box.legacy().thumbnail_dimensions](int64_t bytes) {
        const int64_t each = std::max<int64_t>(1, int64_t{3} * size.first * size.second);
        return fmt::format("(at {}, about {} thumbnails)", ConvertResolutionToPrettyString(size),
                           ToHumanInt(bytes / each));
    };
    const auto describe_images = [window = box.window()](int64_t bytes) {
        const wxSize display = GetDisplaySize(window);
        const int64_t each = std::max<int64_t>(4, int64_t{3} * display.x * display.y);
        return fmt::format("(about {}-{} images)", ToHumanInt(bytes / each), ToHumanInt(bytes / (each / 4)));
    };
    const char* restart_tooltip = "This takes effect after a restart.";
    box.Rows({
        {"MB memory reserved for thumbnail cache: ",
         WithEstimate(WithToolTip(box.Spin(&LegacyOptions::thumbnail_cache_size, 5, 3000, MEGABYTE), restart_tooltip),
                      describe_thumbnails)},
        {"MB memory reserved for image cache: ",
         WithEstimate(WithToolTip(box.Spin(&LegacyOptions::fullscreen_cache_size, 25, 8192, MEGABYTE), restart_tooltip),
                      describe_images)},
        {"Thumbnail cache timeout: ", WithToolTip(box.Duration("thumbnail_cache_timeout", 300), restart_tooltip)},
        {"Image cache timeout: ", WithToolTip(box.Duration("image_cache_timeout", 300), restart_tooltip)},
    });
}

void AddVideoBuffer(OptionGroup box) {
    box.Note(
        "Tarvel video rendering is CPU intensive.\n"
        "If you have a lot of memory, you can set a generous potential video buffer to compensate.\n"
        "If the video buffer can hold an entire video, it only needs to be rendered once and will play and loop very "
        "smoothly.\n"
        "PROTIP: Do not go crazy here.",
        860);
    const auto describe = [](int64_t bytes) {
        return fmt::format("(about {} frames of 720p video)", ToHumanInt(bytes / (1280 * 720 * 3)));
    };
    box.Rows({{"MB memory for video buffer: ", WithEstimate(box.Spin("video_buffer_size_mb", 48, 16384), describe)}});
}

void AddAutocomplete(OptionGroup box) {
    box.Note("If you disable automatic autocomplete results fetching, use Ctrl+Space to fetch results manually.");
    box.Rows({
        {"Automatically fetch autocomplete results: ", box.Tick("autocomplete_results_fetch_automatically")},
        {"Fetch exact match results if input has <= this many characters: ",
         WithToolTip(
             box.NoneableSpin("autocomplete_exact_match_threshold",
                              {.none_phrase = "always do full search", .min = 1, .max = 1024}),
             "An input of at most this many characters fetches exact results instead of full autocomplete results. "
             "Chinese, Japanese and Korean characters count as two.")},
    });
}

}  // namespace

void FillSpeedAndMemoryPage(OptionGroup page) {
    AddDiskCache(page.Box("disk cache"));
    AddMediaCaches(page.Box("thumbnail size and media cache"));
    AddVideoBuffer(page.Box("video buffer"));
    AddAutocomplete(page.Box("tag autocomplete"));
    OptionGroup misc = page.Box("misc");
    misc.Rows({{"Forced system:limit for all searches: ",
                misc.NoneableSpin("forced_search_limit", {.min = 1, .max = 100000})}});
}

}  // namespace tarvel::client
