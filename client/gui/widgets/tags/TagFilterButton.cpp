#include "client/gui/widgets/tags/TagFilterButton.h"

#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/gui/widgets/tags/EditTagFilterPanel.h"
#include "client/gui/widgets/toolkit/WindowHelpers.h"
#include "client/gui/widgets/windows/Dialogs.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

TagFilterButton::TagFilterButton(wxWindow* parent, GUIContext& context, std::string message, const TagFilter& filter,
                                 bool is_blacklist)
    : BetterButton(parent, "all tags", [this] { Edit(); }),  // without a text it would be higher than other buttons
      context_(context),
      message_(std::move(message)),
      is_blacklist_(is_blacklist) {
    SetValue(filter);
}

void TagFilterButton::SetValue(const TagFilter& filter) {
    filter_ = filter;
    const std::string summary = is_blacklist_ ? filter_.ToBlacklistString() : filter_.ToPermittedString();
    SetText(CutToCodePoints(summary, 32));
    SetToolTipText(this, summary);
    if (GetContainingSizer()) GetParent()->Layout();
}

void TagFilterButton::Edit() {
    const auto edited = EditInDialog<EditTagFilterPanel>(this, "edit tag filter", context_, filter_, is_blacklist_,
                                                         context_.domain_manager().GetParserNamespaces(), message_);
    if (edited) SetValue(*edited);
}

}  // namespace tarvel::client
