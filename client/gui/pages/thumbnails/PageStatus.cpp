#include "client/gui/pages/thumbnails/PageStatus.h"

#include <algorithm>
#include <set>

#include <fmt/format.h>

#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

constexpr size_t MAX_DESCRIBED_ENTRIES = 1000;

std::string GetDescriptor(const std::vector<MediaPtr>& media) {
    if (media.empty() || media.size() > MAX_DESCRIBED_ENTRIES) return "file";
    std::set<Mime> mimes;
    for (const MediaPtr& entry : media) mimes.insert(entry->GetMime());
    // The number before it is that of the files in the collections.
    if (mimes.size() == 1 && *mimes.begin() != APPLICATION_TARVEL_CLIENT_COLLECTION)
        return std::string(mime_string_lookup[*mimes.begin()]);
    auto all_in = [&](const auto& kind) {
        return std::ranges::all_of(mimes, [&](Mime mime) { return Contains(kind, mime); });
    };
    if (all_in(IMAGES)) return "image";
    if (all_in(VIDEO)) return "video";
    return all_in(AUDIO) ? "audio file" : "file";
}

int64_t Sum(const std::vector<MediaPtr>& media, size_t (Media::*count)() const) {
    size_t sum = 0;
    for (const MediaPtr& entry : media) sum += ((*entry).*count)();
    return static_cast<int64_t>(sum);
}

std::string DescribeInbox(int64_t num_inbox, int64_t num_files) {
    if (num_inbox == num_files) return "all in inbox";
    if (num_inbox == 0) return "all archived";
    return fmt::format("{} in inbox and {} archived", ToHumanInt(num_inbox), ToHumanInt(num_files - num_inbox));
}

}  // namespace

std::string GetPrettyTotalSize(const std::vector<MediaPtr>& media) {
    int64_t total = 0;
    bool definite = true;
    for (const MediaPtr& entry : media) {
        total += entry->GetSize();
        definite = definite && entry->IsSizeDefinite();
    }
    if (definite) return ToHumanBytes(total);
    return total == 0 ? "unknown size" : fmt::format("{} + some unknown size", ToHumanBytes(total));
}

std::string GetPrettyPageStatus(const std::vector<MediaPtr>& all, const std::vector<MediaPtr>& selected,
                                const KnownServices& services, const MediaListOptions& options) {
    const int64_t num_files = Sum(all, &Media::GetNumFiles);
    const std::string descriptor = GetDescriptor(all);
    const std::string files = fmt::format("{} {}{}", ToHumanInt(num_files), descriptor, num_files == 1 ? "" : "s");
    if (num_files == 0) return files;
    if (selected.empty()) return fmt::format("{} - totalling {}", files, GetPrettyTotalSize(all));

    const int64_t num_selected = Sum(selected, &Media::GetNumFiles);
    if (num_selected == 1) {
        return fmt::format("{} - 1 selected, {}", files,
                           JoinTexts(selected.front()->GetPrettyInfoLines(services, options), ", "));
    }
    const std::string selected_descriptor = GetDescriptor(selected);
    return fmt::format("{} - {}{} selected, {}, totalling {}", files, ToHumanInt(num_selected),
                       selected_descriptor == descriptor ? "" : fmt::format(" {}s", selected_descriptor),
                       DescribeInbox(Sum(selected, &Media::GetNumInbox), num_selected), GetPrettyTotalSize(selected));
}

}  // namespace tarvel::client
