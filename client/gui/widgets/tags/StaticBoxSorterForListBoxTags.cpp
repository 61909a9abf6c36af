#include "client/gui/widgets/tags/StaticBoxSorterForListBoxTags.h"

#include "client/core/options/LegacyOptions.h"
#include "client/gui/widgets/controls/Choices.h"
#include "client/gui/widgets/tags/ListBoxTagsSelection.h"

namespace tarvel::client {

StaticBoxSorterForListBoxTags::StaticBoxSorterForListBoxTags(wxWindow* parent, GUIContext& context,
                                                             std::string_view title)
    : StaticBox(parent, title) {
    auto* sorter = new BetterChoice<TagSortType>(
        this, {{"lexicographic (a-z)", SORT_BY_LEXICOGRAPHIC_ASC},
               {"lexicographic (z-a)", SORT_BY_LEXICOGRAPHIC_DESC},
               {"lexicographic (a-z) (group unnamespaced)", SORT_BY_LEXICOGRAPHIC_NAMESPACE_ASC},
               {"lexicographic (z-a) (group unnamespaced)", SORT_BY_LEXICOGRAPHIC_NAMESPACE_DESC},
               {"lexicographic (a-z) (ignore namespace)", SORT_BY_LEXICOGRAPHIC_IGNORE_NAMESPACE_ASC},
               {"lexicographic (z-a) (ignore namespace)", SORT_BY_LEXICOGRAPHIC_IGNORE_NAMESPACE_DESC},
               {"incidence (desc)", SORT_BY_INCIDENCE_DESC},
               {"incidence (asc)", SORT_BY_INCIDENCE_ASC},
               {"incidence (desc) (grouped by namespace)", SORT_BY_INCIDENCE_NAMESPACE_DESC},
               {"incidence (asc) (grouped by namespace)", SORT_BY_INCIDENCE_NAMESPACE_ASC}});
    sorter->SetValue(context.legacy_options().Load()->default_tag_sort);
    sorter->OnChange([this, sorter] { tags_box_->SetSort(sorter->GetValue()); });
    sorter->AllowNarrow(20);
    Add(sorter);
}

void StaticBoxSorterForListBoxTags::SetTagsBox(ListBoxTagsSelection* tags_box) {
    tags_box_ = tags_box;
    Add(Grow(tags_box));
}

void StaticBoxSorterForListBoxTags::ChangeTagService(const ServiceKey& service_key) {
    tags_box_->ChangeTagService(service_key);
}

void StaticBoxSorterForListBoxTags::SetTagsByMedia(std::vector<MediaPtr> media) {
    tags_box_->SetTagsByMedia(std::move(media));
}

}  // namespace tarvel::client
