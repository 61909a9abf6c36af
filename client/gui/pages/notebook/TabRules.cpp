#include "client/gui/pages/notebook/TabRules.h"

#include <algorithm>
#include <numeric>

#include <fmt/format.h>

#include "client/core/options/ClientOptions.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

std::optional<std::string> GetProgress(const FileSummary& summary) {
    if (summary.range <= 0 || summary.value == summary.range) return std::nullopt;
    return ConvertValueRangeToPrettyString(summary.value, summary.range);
}

}  // namespace

std::string GetTabText(const std::string& name, const FileSummary& summary, bool is_importer,
                       const ClientOptions& options) {
    const std::string line = RemoveNewlines(name);
    std::string text(CutToCodePoints(line, std::max<int64_t>(options.GetInteger("max_page_name_chars"), 1)));
    if (text.size() < line.size()) text += "…";

    std::vector<std::string> counts;
    const int64_t display = options.GetInteger("page_file_count_display");
    if (display == PAGE_FILE_COUNT_DISPLAY_ALL || (display == PAGE_FILE_COUNT_DISPLAY_ONLY_IMPORTERS && is_importer)) {
        counts.push_back(ToHumanInt(summary.num_files));
    }
    if (auto progress = GetProgress(summary); progress && options.GetBoolean("import_page_progress_display")) {
        counts.push_back(*progress);
    }
    return counts.empty() ? text : fmt::format("{} ({})", text, JoinTexts(counts, ", "));
}

std::string GetNotebookStatus(size_t num_tabs, const FileSummary& summary) {
    const auto progress = GetProgress(summary);
    return fmt::format("{}, {}", ToHumanCount(static_cast<int64_t>(num_tabs), "page"),
                       progress ? fmt::format("{}, {} files", ToHumanInt(summary.num_files), *progress)
                                : ToHumanCount(summary.num_files, "file"));
}

int GetDefaultInsertionIndex(const ClientOptions& options, std::optional<int> selected, int num_tabs) {
    if (!selected) return 0;
    switch (options.GetInteger("default_new_page_goes")) {
        case NEW_PAGE_GOES_FAR_LEFT:
            return 0;
        case NEW_PAGE_GOES_LEFT_OF_CURRENT:
            return *selected;
        case NEW_PAGE_GOES_RIGHT_OF_CURRENT:
            return *selected + 1;
        default:
            return num_tabs;
    }
}

std::optional<std::string> GetCloseStatement(const std::vector<std::string>& reasons) {
    if (reasons.empty()) return std::nullopt;
    std::string statement;
    for (auto reason = reasons.begin(); reason != reasons.end(); ++reason) {
        if (std::find(reasons.begin(), reason, *reason) != reason) continue;
        const int64_t count = std::ranges::count(reasons, *reason);
        statement += fmt::format("{} {}: {}\n", ToHumanInt(count), count == 1 ? "page says" : "pages say", *reason);
    }
    return statement;
}

std::vector<int> SortByFileCount(const std::vector<FileSummary>& summaries, bool most_first) {
    std::vector<int> order(summaries.size());
    std::iota(order.begin(), order.end(), 0);
    std::ranges::sort(order, {}, [&](int index) {
        return std::tuple(summaries[index].num_files, summaries[index].range, summaries[index].value, index);
    });
    if (most_first) std::ranges::reverse(order);
    return order;
}

std::optional<TabMove> GetTabMove(const TabDrop& drop) {
    int index = drop.num_tabs;  // counted with the dragged tab still in its place
    if (drop.target) {
        if (drop.target == drop.dragged) {
            if (drop.spot != TabDrop::Spot::RIGHT_EDGE || *drop.target + 1 == drop.num_tabs) return std::nullopt;
            return TabMove{*drop.target + 1};
        }
        if (drop.spot == TabDrop::Spot::MIDDLE) return TabMove{*drop.target, drop.target_is_page_of_pages};
        index = *drop.target + (drop.spot == TabDrop::Spot::RIGHT_EDGE ? 1 : 0);
    }
    if (drop.dragged && *drop.dragged < index) --index;
    if (index == drop.dragged) return std::nullopt;
    return TabMove{index};
}

}  // namespace tarvel::client
