#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "client/gui/widgets/windows/Panels.h"
#include "client/gui/widgets/windows/WindowTasks.h"

namespace tarvel::client {

class ClientOptions;
struct LegacyOptions;

// One page of the options dialog. An OptionGroup fills it with controls, and the page keeps for each the function that
// copies its value into the options. GUI thread only.
class OptionsPage : public ResizingScrolledPanel {
public:
    using Commit = std::function<void(LegacyOptions&, ClientOptions&)>;

    OptionsPage(wxWindow* parent, GUIContext& context);

    GUIContext& context() const { return context_; }
    const LegacyOptions& legacy() const { return *legacy_; }  // as they were when the page was made
    WindowTasks& tasks() { return tasks_; }

    void OnCommit(Commit commit) { commits_.push_back(std::move(commit)); }

    // Writes the controls' values into the options.
    void UpdateOptions(LegacyOptions& legacy, ClientOptions& options) const;

private:
    GUIContext& context_;
    const std::shared_ptr<const LegacyOptions> legacy_;
    std::vector<Commit> commits_;
    WindowTasks tasks_{this};
};

}  // namespace tarvel::client
