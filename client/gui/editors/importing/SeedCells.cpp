#include "client/gui/editors/importing/SeedCells.h"

#include <wx/gdicmn.h>
#include <wx/window.h>

#include "client/downloader/seeds/FileSeedCache.h"
#include "client/gui/widgets/toolkit/WindowHelpers.h"
#include "foundation/base/text/HumanTexts.h"

namespace tarvel::client {

ListCell GetTimeCell(std::optional<int64_t> time) {
    return {time ? TimestampToPrettyTimeDelta(time) : "unknown", time};
}

ListCell GetNoteCell(const std::string& note) {
    const size_t line_end = note.find_first_of("\r\n");
    return line_end == std::string::npos ? ListCell(note) : ListCell(note.substr(0, line_end), note);
}

ListCell GetFlagCell(bool flag) {
    return {flag ? "yes" : "", flag};
}

ListCell GetItemsCell(const FileSeedCacheStatus& status) {
    const auto [done, total] = status.value_range;
    return {status.simple_status, std::tuple(GetFractionDone(status), total, done)};
}

double GetFractionDone(const FileSeedCacheStatus& status) {
    const auto [done, total] = status.value_range;
    return total == 0 ? 0.0 : static_cast<double>(done) / static_cast<double>(total);
}

wxWindow* WithRoomForURLs(wxWindow* list) {
    const int width = std::min(ConvertTextToPixelWidth(list, 170), wxGetClientDisplayRect().width * 9 / 10);
    list->SetMinSize({width, list->GetMinHeight()});
    return list;
}

}  // namespace tarvel::client
