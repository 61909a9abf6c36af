#pragma once

#include <string>

#include "client/gui/pages/viewer/Canvas.h"

namespace tarvel::client {

// What a viewer and its hover windows say about a file.
std::string GetMediaViewerTitle(GUIContext& context, const MediaSingleton& media);
// Pairs of display text and URL.
std::vector<std::pair<std::string, std::string>> GetMediaViewerURLs(GUIContext& context, const Media& media);

// A canvas that writes the file's tags, ratings, locations, title and index on its background.
class CanvasWithDetails : public Canvas {
protected:
    CanvasWithDetails(wxWindow* parent, GUIContext& context, ViewType view_type);

    virtual std::string GetNoMediaText() const { return "No media to display"; }

private:
    void DrawBackgroundDetails(wxDC& dc) final;
    void DrawTags(wxDC& dc);
    int DrawRatings(wxDC& dc, int y);  // returns the y below them
    void DrawTopRight(wxDC& dc);
    // Ends a line with "…" where the media would cover it; the hover windows show it whole.
    void DrawAtSide(wxDC& dc, wxDirection side, int y, const std::string& line);
    void DrawTopMiddle(wxDC& dc);
    // Draws a line in the middle, or beside the tags and the right column where it would run into them. A line that the
    // media would cover in part is left to the hover window.
    void DrawCentred(wxDC& dc, const std::string& line, int y) const;

    std::vector<wxRect> side_texts_;  // what the tags and the right column cover
};

}  // namespace tarvel::client
