#include "client/core/tag_rules/ManagedTagRules.h"

#include "client/core/db_actions/TagActions.h"
#include "client/core/tag_rules/TagCensorshipManager.h"
#include "client/core/tag_rules/TagParentsManager.h"
#include "client/core/tag_rules/TagSiblingsManager.h"
#include "foundation/runtime/database/TarvelDB.h"

namespace tarvel::client {

namespace {

TagSet ToTagSet(const TagRules::Tags& tags) {
    return TagSet(std::vector<TagText>(tags.begin(), tags.end()));
}

TagRules::Tags ToTexts(const TagSet& tags) {
    TagRules::Tags texts;
    for (const TagText& tag : tags) texts.insert(texts.end(), tag.str());
    return texts;
}

}  // namespace

TagRules::Tags ManagedTagRules::CollapseTags(const ServiceKey& service_key, const Tags& tags) const {
    return ToTexts(siblings_.CollapseTags(service_key, ToTagSet(tags)));
}

TagRules::Tags ManagedTagRules::ExpandTags(const ServiceKey& service_key, const Tags& tags) const {
    return ToTexts(parents_.ExpandTags(service_key, ToTagSet(tags)));
}

TagRules::Tags ManagedTagRules::FilterCensoredTags(const ServiceKey& service_key, const Tags& tags) const {
    return ToTexts(censorship_.FilterTags(service_key, ToTagSet(tags)));
}

TagRules::Tags ManagedTagRules::FilterExistingTags(const ServiceKey& service_key, const Tags& tags) const {
    return db_.Read(action::filter_existing_tags, service_key, tags);
}

}  // namespace tarvel::client
