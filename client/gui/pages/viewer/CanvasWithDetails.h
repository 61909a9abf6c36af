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
    virtual void DrawAdditionalTopMiddleInfo(wxDC& /*dc*/, int /*y*/) {}

private:
    void DrawBackgroundDetails(wxDC& dc) final;
    void DrawTags(wxDC& dc);
    int DrawRatings(wxDC& dc, int y);  // returns the y below them
    void DrawTopRight(wxDC& dc);
    void DrawTopMiddle(wxDC& dc);
};

}  // namespace tarvel::client
