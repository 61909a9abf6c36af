#include "client/core/options/ApplyOptions.h"

#include "client/core/options/ClientOptions.h"
#include "client/core/tag_rules/TagParentsManager.h"
#include "client/core/tag_rules/TagSiblingsManager.h"
#include "client/core/tags/TagDisplay.h"
#include "foundation/base/text/HumanTexts.h"

namespace tarvel::client {

void ApplyOptions(const ClientOptions& options, TagSiblingsManager& siblings, TagParentsManager& parents) {
    SetAlwaysShowISOTime(options.GetBoolean("always_show_iso_time"));
    SetTagDisplay({options.GetBoolean("show_namespaces"), options.GetString("namespace_connector")});
    siblings.SetApplyAllToAllServices(options.GetBoolean("apply_all_siblings_to_all_services"));
    parents.SetApplyAllToAllServices(options.GetBoolean("apply_all_parents_to_all_services"));
}

}  // namespace tarvel::client
