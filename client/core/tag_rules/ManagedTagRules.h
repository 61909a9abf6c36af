#pragma once

#include "client/core/tag_rules/TagRules.h"

namespace tarvel {
class TarvelDB;
}

namespace tarvel::client {

class TagCensorshipManager;
class TagParentsManager;
class TagSiblingsManager;

// The tag rules of the running client. All that it is made of must outlive it. Not for the database's thread.
class ManagedTagRules : public TagRules {
public:
    ManagedTagRules(TarvelDB& db, const TagSiblingsManager& siblings, const TagParentsManager& parents,
                    const TagCensorshipManager& censorship)
        : db_(db), siblings_(siblings), parents_(parents), censorship_(censorship) {}

    Tags CollapseTags(const ServiceKey& service_key, const Tags& tags) const override;
    Tags ExpandTags(const ServiceKey& service_key, const Tags& tags) const override;
    Tags FilterCensoredTags(const ServiceKey& service_key, const Tags& tags) const override;
    Tags FilterExistingTags(const ServiceKey& service_key, const Tags& tags) const override;

private:
    TarvelDB& db_;
    const TagSiblingsManager& siblings_;
    const TagParentsManager& parents_;
    const TagCensorshipManager& censorship_;
};

}  // namespace tarvel::client
