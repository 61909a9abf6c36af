#pragma once

#include <string>
#include <vector>

#include "client/gui/pages/viewer/FullscreenHoverFrame.h"

namespace tarvel::client {

class BetterStaticText;

// The buttons along the top of a viewer, above the file's title and info line. The subclasses differ in the buttons
// around the index.
class FullscreenHoverFrameTop : public FullscreenHoverFrame {
protected:
    struct CommandButton {
        const StaticBitmap& icon;
        std::string tooltip;
        std::string command;
    };
    enum class ArchiveButton { FOLLOWS_FILE, ALWAYS_ARCHIVES };

    FullscreenHoverFrameTop(Canvas& canvas, const std::vector<CommandButton>& before_index,
                            const std::vector<CommandButton>& after_index,
                            ArchiveButton archive_button = ArchiveButton::FOLLOWS_FILE);

private:
    wxRect GetIdealRect(wxSize canvas_size, wxSize content_size) const override;
    void UpdateControls() override;
    bool HasContent() const override;
    void EventCanvasSize(wxSizeEvent& event);

    wxSizer* MakeCentreButtons();
    wxSizer* MakeRightButtons();
    bool OffersArchive() const;
    void ShowShortcutMenu();
    void DragFile(bool alt_down);

    const ArchiveButton archive_mode_;
    std::string index_;
    double zoom_ = 1;

    wxBoxSizer* first_row_;
    wxSizer* right_buttons_;  // the end of the first row, or a second one
    int one_row_width_;
    bool has_two_rows_ = false;

    BetterStaticText* index_text_;
    BetterStaticText* zoom_text_;
    BetterStaticText* title_text_;
    BetterStaticText* info_text_;
    BetterBitmapButton* archive_button_;
    BetterBitmapButton* trash_button_;
    BetterBitmapButton* delete_button_;
    BetterBitmapButton* undelete_button_;
};

class FullscreenHoverFrameTopNavigableList : public FullscreenHoverFrameTop {
public:
    explicit FullscreenHoverFrameTopNavigableList(Canvas& canvas);
};

class FullscreenHoverFrameTopArchiveDeleteFilter : public FullscreenHoverFrameTop {
public:
    explicit FullscreenHoverFrameTopArchiveDeleteFilter(Canvas& canvas);
};

class FullscreenHoverFrameTopDuplicatesFilter : public FullscreenHoverFrameTop {
public:
    explicit FullscreenHoverFrameTopDuplicatesFilter(Canvas& canvas);
};

}  // namespace tarvel::client
