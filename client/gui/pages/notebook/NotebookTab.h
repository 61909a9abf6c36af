#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "client/controller/sessions/GUISession.h"

class wxWindow;

namespace tarvel::client {

// The number of files that a tab shows, and the progress of its importers: (0, 0) when none is under way.
struct FileSummary {
    int64_t num_files = 0;
    int64_t value = 0;
    int64_t range = 0;
};

// What a tab of a PagesNotebook holds: a Page, or another PagesNotebook. GUI thread only.
class NotebookTab {
public:
    virtual wxWindow* GetWindow() = 0;

    virtual std::string GetPageName() const = 0;
    virtual void SetPageName(std::string name) = 0;
    virtual const Bytes& GetPageKey() const = 0;
    virtual std::vector<Bytes> GetPageKeys() const = 0;  // its own and those of all below it

    virtual FileSummary GetNumFileSummary() const = 0;
    virtual std::string GetPrettyStatus() const = 0;
    virtual bool IsImporter() const = 0;
    virtual PageTuple GetPageTuple() const = 0;
    virtual JsonMap GetAPIInfoDict(bool simple) const = 0;
    virtual JsonMap GetSessionAPIInfoDict(bool is_selected) const = 0;

    // It is in view while it and all notebooks above it are the selected tabs. Either may repeat what the tab knows.
    virtual void PageShown() = 0;
    virtual void PageHidden() = 0;

    // Asks the user if a page objects to closing. Throws VetoException when the answer is no.
    virtual void TestAbleToClose() = 0;
    virtual void CleanBeforeClose() = 0;
    virtual void CleanBeforeDestroy() = 0;  // releases the page keys, which ends the importers

protected:
    ~NotebookTab() = default;
};

}  // namespace tarvel::client
