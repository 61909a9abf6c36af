#pragma once

#include <set>
#include <string>
#include <string_view>

#include "client/gui/widgets/windows/Dialogs.h"
#include "client/gui/widgets/windows/GUIContext.h"

namespace tarvel::client {

class ListBoxTagsStringsAddRemove;

// Collects a set of tags for one service:
//
//     DialogInputTags dialog(this, context_, service_key, tags);
//     if (dialog.ShowModal() == wxID_OK) tags = dialog.GetTags();
class DialogInputTags : public Dialog {
public:
    DialogInputTags(wxWindow* parent, GUIContext& context, ServiceKey service_key, const std::set<std::string>& tags,
                    std::string_view message = {});

    std::set<std::string> GetTags() const;
    // Removes the tags that are listed and adds the others, then adds the parents of all of them.
    void EnterTags(const std::set<std::string>& tags);

protected:
    bool CanCancel() override;

private:
    GUIContext& context_;
    const ServiceKey service_key_;
    const std::set<std::string> initial_tags_;
    ListBoxTagsStringsAddRemove* list_;
};

}  // namespace tarvel::client
