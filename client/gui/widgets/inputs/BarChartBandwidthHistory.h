#pragma once

#include <string>
#include <vector>

#include "client/gui/widgets/controls/BufferedWindow.h"

namespace tarvel::client {

// A bar chart of the bytes that were used in each month. GUI thread only.
class BarChartBandwidthHistory : public BufferedWindow {
public:
    using MonthlyUsage = std::vector<std::pair<std::string, int64_t>>;  // the month's label and its bytes

    struct Unit {
        int64_t bytes;
        std::string_view name;
    };

    // The largest unit that the highest month exceeds.
    static Unit ChooseUnit(const MonthlyUsage& usage);

    BarChartBandwidthHistory(wxWindow* parent, MonthlyUsage usage);

protected:
    void Draw(wxDC& dc) override;

private:
    double DrawGrid(wxDC& dc, const wxRect& plot) const;  // returns the number of bytes at the top of the plot
    void DrawBars(wxDC& dc, const wxRect& plot, double top_bytes) const;

    const MonthlyUsage usage_;
    const Unit unit_;
};

}  // namespace tarvel::client
