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
    void AddNeeds(HoverContents& contents) const override;
    wxRect GetIdealRect(const HoverLayout& layout) const override { return CutToContent(layout.top); }
    void UpdateControls() override;
    void ArrangeButtons(bool in_two_rows);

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
    bool has_two_rows_ = false;
    wxSize one_row_size_;
    wxSize two_rows_size_;
    int index_width_;  // for which these sizes hold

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
