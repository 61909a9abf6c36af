#pragma once

#include <optional>
#include <string>
#include <vector>

#include <wx/scrolwin.h>

#include "client/core/display/Colour.h"
#include "client/gui/widgets/tags/TermList.h"
#include "client/gui/widgets/toolkit/Layout.h"

namespace tarvel::client {

// A painted list with one line for each term. Only the visible rows are turned into text and drawn, so its cost does
// not depend on the number of terms. It queues EVT_LIST_BOX on itself when its contents change. GUI thread only.
//
// A subclass changes `terms_` and then calls DataHasChanged.
class ListBox : public wxScrolledCanvas, public ElasticHeight {
public:
    static constexpr int TEXT_X_PADDING = 3;

    explicit ListBox(wxWindow* parent, int height_num_chars = 10);

    size_t size() const { return terms_.size(); }
    bool HasValues() const { return !terms_.empty(); }
    const TermList& GetTermList() const { return terms_; }
    virtual std::string GetRowText(size_t row) const { return GetTextFromTerm(terms_.GetTerm(row)); }
    std::vector<std::string> GetRowTexts() const;
    wxRect GetRowRect(size_t row) const;  // in client coordinates; it may lie outside the view

    int GetIdealHeight() const;
    void SetHeightNumChars(int height_num_chars);  // the minimum height
    // Lowers the minimum to so many rows. The list keeps its height where there is room for it.
    void AllowFewerRows(int height_num_chars);
    int GetWantedHeight() const override { return wanted_height_; }

    // Selects as a click on the row does, and scrolls to it.
    void Hit(bool shift, bool ctrl, std::optional<size_t> row);
    void MoveSelectionDown() { MoveSelection(TermList::Direction::DOWN); }
    void MoveSelectionUp() { MoveSelection(TermList::Direction::UP); }

    // Skips the event unless the list has a use for the key. An autocomplete forwards its keys here.
    virtual void EventCharHook(wxKeyEvent& event);

protected:
    struct TextAndColour {
        std::string text;
        Colour colour;
    };

    virtual void Activate() {}        // Enter or a double click
    virtual void DeleteActivate() {}  // a delete key
    virtual std::string GetTextFromTerm(const Term& term) const = 0;
    virtual std::string GetSimplifiedTextFromTerm(const Term& term) const { return GetTextFromTerm(term); }
    virtual std::vector<TextAndColour> GetTextsAndColours(size_t row) const;

    void DataHasChanged();
    void SortByText();
    void HandleClick(const wxMouseEvent& event);
    void SetListBackgroundColour(Colour colour);
    bool WasActivatedWithShift() const { return activated_with_shift_; }

    TermList terms_;

private:
    std::optional<size_t> GetIndexUnderMouse(const wxMouseEvent& event) const;
    std::optional<size_t> GetIndexForKey(int key_code) const;
    int GetRowsPerPage() const;
    void MoveSelection(TermList::Direction direction);
    void HitAndShow(bool shift, bool ctrl, size_t row);  // also scrolls the panels around the list
    void UpdateVirtualSize();
    void EventPaint(wxPaintEvent& event);
    void DrawRow(wxDC& dc, size_t row) const;

    Colour background_colour_{255, 255, 255};
    int text_height_;
    int wanted_height_ = 0;
    bool activated_with_shift_ = false;
};

}  // namespace tarvel::client
