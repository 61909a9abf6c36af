#pragma once

#include <string_view>
#include <vector>

#include "client/gui/widgets/controls/Containers.h"
#include "client/media/lists/Media.h"

namespace tarvel::client {

class GUIContext;
class ListBoxTagsSelection;

// A titled box with a choice of tag orders above a list of selection tags.
class StaticBoxSorterForListBoxTags : public StaticBox {
public:
    StaticBoxSorterForListBoxTags(wxWindow* parent, GUIContext& context, std::string_view title);

    void SetTagsBox(ListBoxTagsSelection* tags_box);  // a child of this box; call once, before the others
    void ChangeTagService(const ServiceKey& service_key);
    void SetTagsByMedia(std::vector<MediaPtr> media);

private:
    ListBoxTagsSelection* tags_box_ = nullptr;
};

}  // namespace tarvel::client
