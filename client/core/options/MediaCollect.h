#pragma once

#include <string>
#include <vector>

#include "foundation/base/serialisation/Serialisable.h"

namespace tarvel::client {

// Which files a page shows together as one: those with the same tags in some namespaces and the same ratings on some
// services.
struct MediaCollect : public Serialisable<MediaCollect, SERIALISABLE_TYPE_MEDIA_COLLECT, 1> {
    std::vector<std::string> namespaces;
    std::vector<ServiceKey> rating_service_keys;
    bool collect_unmatched = true;  // files that have nothing of all this form a collection, too

    bool DoesACollect() const { return !namespaces.empty() || !rating_service_keys.empty(); }

    friend bool operator==(const MediaCollect& a, const MediaCollect& b) {
        return a.namespaces == b.namespaces && a.rating_service_keys == b.rating_service_keys &&
               a.collect_unmatched == b.collect_unmatched;
    }

protected:
    JsonValue GetSerialisableInfo() const override {
        return ToJsonList(namespaces, rating_service_keys, collect_unmatched);
    }
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override {
        ReadJsonList(info, namespaces, rating_service_keys, collect_unmatched);
    }
};

}  // namespace tarvel::client
