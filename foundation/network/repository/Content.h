#pragma once

#include <string>
#include <utility>
#include <variant>
#include <vector>

#include "foundation/base/model/Enumerations.h"
#include "foundation/base/serialisation/Serialisable.h"

namespace tarvel::repository {

// One piece of what a repository holds, by tags and hashes: what clients upload, petition and moderate. Never changed
// once made.
class Content : public Serialisable<Content, SERIALISABLE_TYPE_CONTENT, 1> {
public:
    using Files = std::vector<Hash>;                             // CONTENT_TYPE_FILES
    using Mapping = std::pair<std::string, Hash>;                // CONTENT_TYPE_MAPPING: tag, hash
    using Mappings = std::pair<std::string, std::vector<Hash>>;  // CONTENT_TYPE_MAPPINGS: tag, hashes
    using TagPair = std::pair<std::string, std::string>;         // tag parents: child, parent; siblings: old, new
    using Data = std::variant<Files, Mapping, Mappings, TagPair>;

    Content() = default;
    Content(ContentType content_type, Data content_data);

    ContentType GetContentType() const { return content_type_; }
    const Data& GetContentData() const { return content_data_; }

    bool HasHashes() const { return !std::holds_alternative<TagPair>(content_data_); }
    std::vector<Hash> GetHashes() const;

    // What this costs the server, roughly, in mappings. Uploads go in batches of limited weight.
    size_t GetVirtualWeight() const;

    // The same content in pieces of at most 100 hashes.
    std::vector<std::shared_ptr<Content>> IterateUploadableChunks() const;

    std::string ToString() const;

    friend bool operator==(const Content& a, const Content& b) {
        return a.content_type_ == b.content_type_ && a.content_data_ == b.content_data_;
    }

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;

private:
    ContentType content_type_ = CONTENT_TYPE_FILES;
    Data content_data_;
};

using ContentPtr = std::shared_ptr<Content>;

}  // namespace tarvel::repository
