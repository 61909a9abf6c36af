#include "client/gui/manage/files/ReviewLibraryStatistics.h"

#include <wx/imagjpeg.h>
#include <wx/statbmp.h>

#include "client/gui/widgets/controls/Kit.h"
#include "client/media/db_actions/FileActions.h"
#include "client/media/results/FileViewingStatsManager.h"
#include "foundation/base/model/Constants.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/runtime/database/TarvelDB.h"

namespace tarvel::client {
namespace {

int64_t GetCount(const LibraryStats& stats, const std::string& name) {
    return FromJson<int64_t>(stats.at(name));
}

std::string DescribeShare(int64_t part, int64_t total) {
    return ConvertZoomToPercentage(total == 0 ? 0 : static_cast<double>(part) / static_cast<double>(total));
}

wxWindow* MakeFullInboxPicture(wxWindow* parent) {
    if (!wxImage::FindHandler(wxBITMAP_TYPE_JPEG)) wxImage::AddHandler(new wxJPEGHandler);
    const auto path = GetInstallation().static_dir / "full_inbox.jpg";
    wxImage image;
    if (!std::filesystem::exists(path) || !image.LoadFile(ToWx(path.string()), wxBITMAP_TYPE_JPEG)) return nullptr;
    return new wxStaticBitmap(parent, wxID_ANY, wxBitmap(image));
}

}  // namespace

std::optional<std::string> GetLibraryGreeting(int64_t num_inbox, int64_t num_archive) {
    if (num_inbox + num_archive < 1000) return "Welcome. You might like to check out the downloaders.";
    if (num_inbox * 100 <= num_archive) return "Well done, your inbox is under control.";
    return std::nullopt;
}

std::vector<std::string> DescribeLibrary(const LibraryStats& stats) {
    const auto get = [&stats](const std::string& name) { return GetCount(stats, name); };
    const int64_t num_total = get("num_inbox") + get("num_archive");
    const int64_t size_total = get("size_inbox") + get("size_archive");
    if (num_total == 0) return {"You have no files yet."};

    const auto files = [&](std::string_view name, int64_t num, int64_t size) {
        return fmt::format("{}: {} ({}), totalling {} ({})", name, ToHumanCount(num, "file"),
                           DescribeShare(num, num_total), ToHumanBytes(size), DescribeShare(size, size_total));
    };
    const auto views = [&, totals = FromJson<std::vector<int64_t>>(stats.at("total_viewtime"))](std::string_view name,
                                                                                                size_t first) {
        return fmt::format("Total {} views: {}, totalling {}", name, ToHumanInt(totals.at(first)),
                           TimeDeltaToPrettyTimeDelta(static_cast<double>(totals.at(first + 1))));
    };
    return {
        files("Archive", get("num_archive"), get("size_archive")),
        files("Inbox", get("num_inbox"), get("size_inbox")),
        views("media", 0),
        views("preview", 2),
        fmt::format("Total duplicate potential pairs: {}", ToHumanInt(get("total_potential_pairs"))),
        fmt::format("Total files set duplicate: {}", ToHumanInt(get("total_duplicate_files"))),
        fmt::format("Total duplicate file groups set alternate: {}", ToHumanInt(get("total_alternate_files"))),
    };
}

ReviewLibraryStatistics::ReviewLibraryStatistics(wxWindow* parent, const LibraryStats& stats) : ReviewPanel(parent) {
    const auto greeting = GetLibraryGreeting(GetCount(stats, "num_inbox"), GetCount(stats, "num_archive"));
    wxWindow* header = greeting ? new BetterStaticText(this, *greeting) : MakeFullInboxPicture(this);
    wxBoxSizer* column = Column({Gap(), {header, FLAGS_CENTER}, Gap()});
    for (const std::string& line : DescribeLibrary(stats))
        AddToSizer(column, {new BetterStaticText(this, line), FLAGS_CENTER});
    SetSizer(Row({Gap(16), Grow(column), Gap(16)}));
}

void ShowLibraryStatistics(wxWindow* parent, GUIContext& context, WindowTasks& tasks) {
    tasks.Run(
        "read the library statistics",
        [&context] {
            context.viewing_stats().Flush();
            return context.db().Read(action::library_stats);
        },
        [parent](const LibraryStats& stats) {
            ShowInFrame<ReviewLibraryStatistics>(parent, "library statistics", stats);
        });
}

}  // namespace tarvel::client
