#include "client/gui/pages/thumbnails/GridLayout.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "client/core/options/ClientOptions.h"
#include "client/core/options/LegacyOptions.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

int DivideRoundingUp(int64_t dividend, int divisor) {
    return static_cast<int>((dividend + divisor - 1) / divisor);
}

double ParseScrollRate(std::string_view text) {
    constexpr double MAX_RATE = 1000;  // keeps the virtual height within an int
    double rate = 0;
    std::from_chars(text.data(), text.data() + text.size(), rate);
    return std::isfinite(rate) && rate > 0 ? std::min(rate, MAX_RATE) : 1.0;
}

}  // namespace

GridLayout::GridLayout(const ClientOptions& options, const LegacyOptions& legacy_options, wxSize client_size)
    : client_size_(client_size), margin_(static_cast<int>(options.GetInteger("thumbnail_margin"))) {
    const int padding = 2 * (static_cast<int>(options.GetInteger("thumbnail_border")) + margin_);
    const auto [width, height] = legacy_options.thumbnail_dimensions;
    span_ = {std::max(1, width + padding), std::max(1, height + padding)};
    columns_ = std::max(1, client_size.x / span_.x);
    rows_per_page_ = std::max(1, client_size.y / span_.y / 2);
    const double rate = ParseScrollRate(Trim(options.GetString("thumbnail_scroll_rate")));
    scroll_unit_ = std::max(1, static_cast<int>(std::nearbyint(span_.y * rate)));
    visible_fraction_ = static_cast<double>(options.GetInteger("thumbnail_visibility_scroll_percent")) / 100;
}

bool GridLayout::HasSamePages(const GridLayout& other) const {
    return span_ == other.span_ && margin_ == other.margin_ && columns_ == other.columns_ &&
           rows_per_page_ == other.rows_per_page_;
}

wxRect GridLayout::GetTileRect(size_t index) const {
    const int row = static_cast<int>(index) / columns_;
    const int column = static_cast<int>(index) % columns_;
    return wxRect(wxPoint(column * span_.x, row * span_.y), span_).Deflate(margin_);
}

std::pair<size_t, size_t> GridLayout::GetPageRange(int page_index, size_t num_entries) const {
    const size_t begin = static_cast<size_t>(page_index) * GetPageCapacity();
    return {std::min(begin, num_entries), std::min(begin + GetPageCapacity(), num_entries)};
}

std::optional<size_t> GridLayout::HitTest(wxPoint position, size_t num_entries) const {
    if (position.x < 0 || position.y < 0) return std::nullopt;
    const int x = position.x % span_.x;
    const int y = position.y % span_.y;
    if (x <= margin_ || y <= margin_ || x > span_.x - margin_ || y > span_.y - margin_) return std::nullopt;
    const int column = position.x / span_.x;
    const auto index = static_cast<size_t>(position.y / span_.y * columns_ + column);
    if (column >= columns_ || index >= num_entries) return std::nullopt;
    return index;
}

int GridLayout::GetVirtualHeight(size_t num_entries) const {
    const int rows = std::max(1, DivideRoundingUp(static_cast<int64_t>(num_entries), columns_));
    return std::max(client_size_.y, DivideRoundingUp(int64_t{rows} * span_.y, scroll_unit_) * scroll_unit_);
}

int GridLayout::ClampViewStart(int view_start, size_t num_entries) const {
    return std::clamp(view_start, 0, DivideRoundingUp(GetVirtualHeight(num_entries) - client_size_.y, scroll_unit_));
}

int GridLayout::GetViewStartShowing(size_t index, int view_start) const {
    const int y = GetTileRect(index).y;
    const int top = view_start * scroll_unit_;
    if (y < top) return y / scroll_unit_;
    if (y <= top + client_size_.y - span_.y * visible_fraction_) return view_start;
    // With the default unit of one row, the second term shows the whole tile. A smaller unit needs the first.
    const int whole_tile = DivideRoundingUp(std::max(0, y - margin_ + span_.y - client_size_.y), scroll_unit_);
    const int two_units = static_cast<int>(std::floor(static_cast<double>(y - client_size_.y) / scroll_unit_)) + 2;
    return std::min(std::max(whole_tile, two_units), y / scroll_unit_);
}

}  // namespace tarvel::client
