#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "client/core/tags/TagFilter.h"
#include "foundation/base/serialisation/Serialisable.h"

namespace tarvel::client {

class KnownServices;

// What happens to the tags, ratings, archive state and URLs of two similar files once the user has judged them. The
// options hold one for each kind of judgement. MergeDuplicates (client/media) carries it out.
struct DuplicateActionOptions
    : public Serialisable<DuplicateActionOptions, SERIALISABLE_TYPE_DUPLICATE_ACTION_OPTIONS, 4> {
    struct TagAction {
        ServiceKey service_key;
        ContentMergeAction action;
        std::shared_ptr<const TagFilter> filter;  // which tags take part
        friend bool operator==(const TagAction& a, const TagAction& b);
    };
    struct RatingAction {
        ServiceKey service_key;
        ContentMergeAction action;
        bool operator==(const RatingAction&) const = default;
    };

    std::vector<TagAction> tag_actions;
    std::vector<RatingAction> rating_actions;
    bool sync_archive = false;
    std::optional<ContentMergeAction> sync_urls_action;

    // Drops the actions of services that are gone or of the wrong kind. Done before it is stored.
    void DropInvalidActions(const KnownServices& services);

    friend bool operator==(const DuplicateActionOptions& a, const DuplicateActionOptions& b);

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;
    std::pair<int, JsonValue> UpdateSerialisableInfo(int version, JsonValue old_info) override;
};

}  // namespace tarvel::client
