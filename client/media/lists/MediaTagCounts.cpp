#include "client/media/lists/MediaTagCounts.h"

#include "client/core/tag_rules/TagSiblings.h"

namespace tarvel::client {

std::array<TagCounts, 4> GetMediasTagCount(const std::vector<MediaPtr>& media, const ServiceKey& tag_service_key,
                                           const TagSiblings* siblings) {
    std::array<TagCounts, 4> counts;
    auto add = [&counts](const StatusesToTags& tags) {
        for (size_t status = 0; status < counts.size(); ++status) {
            for (const TagText& tag : tags.tags[status]) ++counts[status][tag];
        }
    };
    for (const MediaSingletonPtr& file : FlattenMedia(media)) {
        const TagsManager::Ptr tags = file->GetTagsManager();
        if (tag_service_key == COMBINED_TAG_SERVICE_KEY) {
            add(*tags->GetCombined());
        } else if (siblings) {
            add(siblings->CollapseStatusesToTags(tag_service_key, tags->GetStatusesToTags(tag_service_key)));
        } else {
            add(tags->GetStatusesToTags(tag_service_key));
        }
    }
    return counts;
}

}  // namespace tarvel::client
