#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "client/controller/sessions/ManagementController.h"
#include "foundation/base/Actions.h"

namespace tarvel::client {

inline constexpr char BLANK_SESSION_NAME[] = "just a blank page";
inline constexpr char LAST_SESSION_NAME[] = "last session";
inline constexpr char EXIT_SESSION_NAME[] = "exit session";

// The user cannot save a session under these names, nor under the empty one.
bool IsReservedSessionName(std::string_view name);

namespace topic {
inline constexpr Topic<> notify_new_sessions{"notify_new_sessions"};  // one was stored or deleted
}

// One tab of a session: a page, or a page of pages.
struct PageTuple {
    // A page. Its hashes are in display order.
    ManagementControllerPtr management_controller = {};
    std::vector<Hash> hashes = {};

    // A page of pages.
    std::string name = {};
    std::vector<PageTuple> pages = {};

    bool IsPageOfPages() const { return !management_controller; }
};
using PageTuples = std::vector<PageTuple>;

size_t CountPages(const PageTuples& tuples);  // at any depth, without the pages of pages themselves

// A saved arrangement of pages. A page that cannot be serialised or read is reported to the user and left out, so it
// never costs the rest of the session. Not thread-safe.
class GUISession : public SerialisableNamed<GUISession, SERIALISABLE_TYPE_GUI_SESSION, 4> {
public:
    explicit GUISession(std::string name, PageTuples page_tuples = {})
        : Serialisable(std::move(name)), page_tuples_(std::move(page_tuples)) {}

    void AddPageTuple(PageTuple tuple) { page_tuples_.push_back(std::move(tuple)); }
    const PageTuples& GetPageTuples() const { return page_tuples_; }
    PageTuples TakePageTuples() { return std::move(page_tuples_); }

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;
    std::pair<int, JsonValue> UpdateSerialisableInfo(int version, JsonValue old_info) override;

private:
    PageTuples page_tuples_;
};

void RegisterSessionObjects();

}  // namespace tarvel::client
