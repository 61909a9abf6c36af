#pragma once

#include "client/core/jobs/JobKey.h"
#include "client/gui/widgets/controls/Inputs.h"
#include "foundation/base/serialisation/Serialisable.h"

namespace tarvel::client {

// What the editors of file lookup scripts and of their nodes share. GUI thread only.

using LookupObjects = std::vector<std::shared_ptr<const SerialisableBase>>;

// The one object, or a list of several; null for none.
std::shared_ptr<const SerialisableBase> BundleObjects(const LookupObjects& objects);

// Offers the object, or each member of a list, to `add`, and tells the user of those that it refuses.
using LookupImporter = std::function<bool(const SerialisablePtr&)>;
void ImportLookupObjects(wxWindow* parent, const SerialisablePtr& object, const LookupImporter& add);
void ImportLookupObjectsFromClipboard(wxWindow* parent, const LookupImporter& add);

JobKeyPtr MakeLookupTestJobKey();  // cancellable; stops after 30 seconds
std::string ListTestResults(const std::vector<std::string>& lines);
void ReportLookupTestError(wxWindow* parent, const std::exception_ptr& error, std::string_view message);

wxWindow* MakeInfoPage(wxWindow* parent, std::string_view text);

// An editable box for an example page. Of a huge page it shows a part, but GetData returns all until the user types.
class ExampleDataBox : public SaneMultilineTextCtrl {
public:
    explicit ExampleDataBox(wxWindow* parent, std::string data = {});

    void SetData(std::string data);
    std::string GetData() const { return data_ ? *data_ : GetText(); }

private:
    std::optional<std::string> data_;
};

// The read-only box for what a test finds.
TextCtrl* NewResultsBox(wxWindow* parent);

}  // namespace tarvel::client
