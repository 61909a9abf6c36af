#pragma once

#include <memory>
#include <utility>
#include <vector>

#include "client/core/options/MediaSort.h"
#include "client/media/lists/Media.h"

namespace tarvel::client {

// Orders files and collections: by the first sort, equal ones by the second, and what is still equal as it was.
class MediaSorter {
public:
    // The services decide which import time counts on a page of this file service.
    MediaSorter(MediaSort sort, MediaSort fallback_sort, const ServiceKey& file_service_key,
                const KnownServices& services);

    template <class Item>
    void Sort(std::vector<std::shared_ptr<Item>>& media) const {
        std::vector<const Media*> items;
        items.reserve(media.size());
        for (const auto& item : media) items.push_back(item.get());
        std::vector<std::shared_ptr<Item>> sorted;
        sorted.reserve(media.size());
        for (size_t index : GetOrder(items)) sorted.push_back(std::move(media[index]));
        media = std::move(sorted);
    }

private:
    std::vector<size_t> GetOrder(const std::vector<const Media*>& media) const;

    MediaSort sorts_[2];
    ServiceKey arrival_service_key_;
};

}  // namespace tarvel::client
