#include "client/gui/widgets/inputs/BarChartBandwidthHistory.h"

#include <cmath>

#include <fmt/format.h>
#include <wx/dc.h>
#include <wx/gdicmn.h>
#include <wx/settings.h>

#include "client/gui/widgets/toolkit/WxText.h"

namespace tarvel::client {

namespace {

constexpr int MARGIN = 6;  // pixels
constexpr int MAX_BAR_WIDTH = 90;

int64_t GetHighest(const BarChartBandwidthHistory::MonthlyUsage& usage) {
    int64_t highest = 0;
    for (const auto& [month, bytes] : usage) highest = std::max(highest, bytes);
    return highest;
}

// 1, 2 or 5 times a power of ten, so that at most six steps reach the value.
double ChooseGridStep(double highest) {
    const double power = std::pow(10.0, std::floor(std::log10(highest / 6)));
    for (double factor : {1.0, 2.0, 5.0}) {
        if (factor * power * 6 >= highest) return factor * power;
    }
    return 10 * power;
}

}  // namespace

BarChartBandwidthHistory::Unit BarChartBandwidthHistory::ChooseUnit(const MonthlyUsage& usage) {
    for (const Unit& unit : {Unit{1 << 30, "GB"}, Unit{1 << 20, "MB"}, Unit{1 << 10, "KB"}}) {
        if (GetHighest(usage) > unit.bytes) return unit;
    }
    return {1, "B"};
}

BarChartBandwidthHistory::BarChartBandwidthHistory(wxWindow* parent, MonthlyUsage usage)
    // It is lower on a small screen, so that what stands below it stays in view.
    : BufferedWindow(parent, {512, std::min(384, wxGetClientDisplayRect().height * 3 / 8)}),
      usage_(std::move(usage)),
      unit_(ChooseUnit(usage_)) {}

void BarChartBandwidthHistory::Draw(wxDC& dc) {
    const wxSize size = GetClientSize();
    const int line = dc.GetCharHeight();
    const int left = line + dc.GetTextExtent("0000").x + 3 * MARGIN;
    const wxRect plot(wxPoint(left, line + 3 * MARGIN), wxPoint(size.x - 4 * MARGIN, size.y - line - 3 * MARGIN));
    if (plot.IsEmpty() || usage_.empty()) return;

    dc.DrawLabel("historical usage", wxRect(plot.x, MARGIN, plot.width, line), wxALIGN_CENTER);
    const wxString unit = ToWx(fmt::format("({})", unit_.name));
    dc.DrawRotatedText(unit, MARGIN, plot.y + (plot.height + dc.GetTextExtent(unit).x) / 2, 90);
    DrawBars(dc, plot, DrawGrid(dc, plot));
}

double BarChartBandwidthHistory::DrawGrid(wxDC& dc, const wxRect& plot) const {
    const auto unit_bytes = static_cast<double>(unit_.bytes);
    const double highest = std::max(1.0, static_cast<double>(GetHighest(usage_)) / unit_bytes);
    const double step = ChooseGridStep(highest);
    const int num_steps = static_cast<int>(std::ceil(highest / step));

    const wxColour background = wxSystemSettings::GetColour(wxSYS_COLOUR_WINDOW);
    dc.SetPen(background.ChangeLightness(wxSystemSettings::GetAppearance().IsDark() ? 120 : 85));
    dc.SetBrush(background);
    dc.DrawRectangle(plot);
    for (int i = 0; i <= num_steps; ++i) {
        const int y = plot.GetBottom() - (plot.height - 1) * i / num_steps;
        dc.DrawLine(plot.x, y, plot.GetRight(), y);
        const wxString label = ToWx(fmt::format("{:g}", step * i));
        const wxSize extent = dc.GetTextExtent(label);
        dc.DrawText(label, plot.x - MARGIN - extent.x, y - extent.y / 2);
    }
    return step * num_steps * unit_bytes;
}

void BarChartBandwidthHistory::DrawBars(wxDC& dc, const wxRect& plot, double top_bytes) const {
    const double slot = plot.width / static_cast<double>(usage_.size());
    const int width = std::clamp(static_cast<int>(slot * 0.8), 1, MAX_BAR_WIDTH);
    // When there is no room for all labels, every second or third month has one, counted from the latest.
    const auto label_period =
        static_cast<size_t>(std::ceil((dc.GetTextExtent(ToWx(usage_[0].first)).x + 2 * MARGIN) / slot));

    dc.SetPen(*wxTRANSPARENT_PEN);
    dc.SetBrush(wxColour(53, 132, 228));
    for (size_t i = 0; i < usage_.size(); ++i) {
        const auto& [month, bytes] = usage_[i];
        const int centre = plot.x + static_cast<int>(slot * (static_cast<double>(i) + 0.5));
        const auto height = static_cast<int>(std::ceil(static_cast<double>(bytes) / top_bytes * (plot.height - 1)));
        dc.DrawRectangle(centre - width / 2, plot.GetBottom() - height, width, height);
        if ((usage_.size() - 1 - i) % label_period != 0) continue;
        const wxString label = ToWx(month);
        const int label_width = dc.GetTextExtent(label).x;
        dc.DrawText(label, std::min(centre - label_width / 2, GetClientSize().x - label_width),
                    plot.GetBottom() + MARGIN);
    }
}

}  // namespace tarvel::client
