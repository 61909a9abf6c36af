#pragma once

#include <memory>
#include <string>
#include <vector>

#include "client/media/results/MediaResult.h"

namespace tarvel::test {

// A record without a database. Its hash is its name.
struct FakeFile {
    std::string name;
    std::vector<ServiceKey> current = {client::LOCAL_FILE_SERVICE_KEY, client::COMBINED_LOCAL_FILE_SERVICE_KEY};
    Mime mime = IMAGE_JPEG;
    std::optional<int64_t> size = 1024;
    bool inbox = true;
    client::TagSet tags = {};

    client::MediaResultPtr Make(const client::TagSiblings* siblings = nullptr) const {
        using namespace client;
        LocationsManager locations;
        for (const ServiceKey& service_key : current) locations.current[service_key] = 1;
        locations.inbox = inbox;
        ServiceKeysToStatusesToTags all_tags;
        all_tags[DEFAULT_LOCAL_TAG_SERVICE_KEY][CONTENT_STATUS_CURRENT] = tags;
        return std::make_shared<MediaResult>(FileInfoManager{1, Hash(name), size, mime, {}, {}, {}, {}, {}, {}},
                                             std::make_shared<TagsManager>(std::move(all_tags), siblings),
                                             std::make_shared<LocationsManager>(std::move(locations)),
                                             std::make_shared<RatingsManager>(), std::make_shared<FileViewingStats>());
    }
};

}  // namespace tarvel::test
