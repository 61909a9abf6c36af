#include "client/gui/editors/parsers/LookupEditorParts.h"

#include <fmt/format.h>

#include "client/gui/editors/parsers/EditorHelpers.h"
#include "client/gui/editors/parsers/ExampleData.h"
#include "client/gui/widgets/controls/Kit.h"
#include "foundation/base/Clock.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/serialisation/SerialisableList.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Print.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

constexpr int64_t TEST_SECONDS = 30;

wxSize GetBoxSize() {
    return FitToDisplay({90, 12});
}

}  // namespace

std::shared_ptr<const SerialisableBase> BundleObjects(const LookupObjects& objects) {
    if (objects.size() <= 1) return objects.empty() ? nullptr : objects.front();
    auto list = std::make_shared<SerialisableList>();
    for (const auto& object : objects) list->Add(object->Duplicate());
    return list;
}

void ImportLookupObjects(wxWindow* parent, const SerialisablePtr& object, const LookupImporter& add) {
    std::set<std::string> refused_types;
    const std::function<void(const SerialisablePtr&)> offer = [&](const SerialisablePtr& offered) {
        if (const auto* list = dynamic_cast<const SerialisableList*>(offered.get())) {
            for (const SerialisablePtr& member : *list) offer(member);
        } else if (!add(offered)) {
            refused_types.insert(GetSerialisableTypeName(offered->GetSerialisableType()));
        }
    };
    offer(object);
    if (!refused_types.empty())
        ShowMessageBox(parent, fmt::format("That was not a script--it was a: {}", JoinTexts(refused_types, ", ")));
}

void ImportLookupObjectsFromClipboard(wxWindow* parent, const LookupImporter& add) {
    std::string text;
    SerialisablePtr object;
    try {
        text = GetClipboardText();
    } catch (const TarvelException& error) {
        return ShowMessageBox(parent, error.what());
    }
    try {
        object = CreateFromString(text);
    } catch (const std::exception&) {
        return ShowMessageBox(parent, "I could not understand what was in the clipboard");
    }
    ImportLookupObjects(parent, object, add);
}

JobKeyPtr MakeLookupTestJobKey() {
    return std::make_shared<JobKey>(JobKeyOptions{.cancellable = true, .stop_time = GetNow() + TEST_SECONDS});
}

std::string ListTestResults(const std::vector<std::string>& lines) {
    std::string text = fmt::format("*** {} RESULTS BEGIN ***\n", ToHumanInt(std::ssize(lines)));
    for (const std::string& line : lines) text += fmt::format("{}\n", line);
    text += "*** RESULTS END ***";
    return CutForDisplay(text);
}

void ReportLookupTestError(wxWindow* parent, const std::exception_ptr& error, std::string_view message) {
    try {
        std::rethrow_exception(error);
    } catch (const CancelledException&) {
        return ShowMessageBox(
            parent, fmt::format("The test was cancelled, or took longer than {} seconds.", ToHumanInt(TEST_SECONDS)));
    } catch (...) {
    }
    ShowException(error);
    ShowMessageBox(parent, message);
}

wxWindow* MakeInfoPage(wxWindow* parent, std::string_view text) {
    auto* page = new wxPanel(parent);
    page->SetSizer(Column({WrappedText(page, text, 400)}));
    return page;
}

ExampleDataBox::ExampleDataBox(wxWindow* parent, std::string data)
    : SaneMultilineTextCtrl(parent, "", 0, GetBoxSize()) {
    SetData(std::move(data));
    OnChange([this] { data_.reset(); });
}

void ExampleDataBox::SetData(std::string data) {
    SetText(CutForDisplay(data));
    data_ = std::move(data);
}

TextCtrl* NewResultsBox(wxWindow* parent) {
    return new SaneMultilineTextCtrl(parent, "Successfully parsed results will be printed here.", wxTE_READONLY,
                                     GetBoxSize());
}

}  // namespace tarvel::client
