#include "foundation/network/repository/Content.h"

#include <fmt/format.h>

#include "foundation/base/Collections.h"
#include "foundation/base/text/HumanTexts.h"

namespace tarvel::repository {

namespace {

constexpr size_t MAX_HASHES_IN_CHUNK = 100;

// Which alternative holds the data of a content type.
size_t GetDataIndex(ContentType content_type) {
    switch (content_type) {
        case CONTENT_TYPE_FILES:
            return 0;
        case CONTENT_TYPE_MAPPING:
            return 1;
        case CONTENT_TYPE_MAPPINGS:
            return 2;
        case CONTENT_TYPE_TAG_PARENTS:
        case CONTENT_TYPE_TAG_SIBLINGS:
            return 3;
        default:
            throw SerialisationException(
                fmt::format("A repository holds no content of type {}!", static_cast<int>(content_type)));
    }
}

}  // namespace

Content::Content(ContentType content_type, Data content_data)
    : content_type_(content_type), content_data_(std::move(content_data)) {
    if (content_data_.index() != GetDataIndex(content_type)) {
        throw SerialisationException("The data of a content does not fit its type!");
    }
}

std::vector<Hash> Content::GetHashes() const {
    if (const auto* files = std::get_if<Files>(&content_data_)) return *files;
    if (const auto* mapping = std::get_if<Mapping>(&content_data_)) return {mapping->second};
    if (const auto* mappings = std::get_if<Mappings>(&content_data_)) return mappings->second;
    return {};
}

size_t Content::GetVirtualWeight() const {
    switch (content_type_) {
        case CONTENT_TYPE_TAG_PARENTS:
            return 5000;
        case CONTENT_TYPE_TAG_SIBLINGS:
            return 5;
        default:
            return GetHashes().size();
    }
}

std::vector<ContentPtr> Content::IterateUploadableChunks() const {
    std::vector<ContentPtr> chunks;
    if (const auto* files = std::get_if<Files>(&content_data_)) {
        for (auto& hashes : SplitListIntoChunks(*files, MAX_HASHES_IN_CHUNK)) {
            chunks.push_back(std::make_shared<Content>(content_type_, std::move(hashes)));
        }
    } else if (const auto* mappings = std::get_if<Mappings>(&content_data_)) {
        for (auto& hashes : SplitListIntoChunks(mappings->second, MAX_HASHES_IN_CHUNK)) {
            chunks.push_back(std::make_shared<Content>(content_type_, Mappings(mappings->first, std::move(hashes))));
        }
    } else {
        chunks.push_back(std::make_shared<Content>(*this));
    }
    return chunks;
}

std::string Content::ToString() const {
    auto count = [](const std::vector<Hash>& hashes) { return ToHumanCount(std::ssize(hashes), "file"); };
    if (const auto* files = std::get_if<Files>(&content_data_)) return "FILES: " + count(*files);
    if (const auto* mapping = std::get_if<Mapping>(&content_data_)) {
        return fmt::format("MAPPING: {} for {}", mapping->first, mapping->second.ToHex());
    }
    if (const auto* mappings = std::get_if<Mappings>(&content_data_)) {
        return fmt::format("MAPPINGS: {} for {}", mappings->first, count(mappings->second));
    }
    const auto& [first, second] = std::get<TagPair>(content_data_);
    return fmt::format("{}{}\" -> \"{}\"", content_type_ == CONTENT_TYPE_TAG_PARENTS ? "PARENT: \"" : "SIBLING: \"",
                       first, second);
}

JsonValue Content::GetSerialisableInfo() const {
    return ToJsonList(content_type_, std::visit([](const auto& data) { return ToJson(data); }, content_data_));
}

void Content::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    JsonValue data;
    ReadJsonList(info, content_type_, data);
    switch (GetDataIndex(content_type_)) {
        case 0:
            content_data_ = FromJson<Files>(data);
            break;
        case 1:
            content_data_ = FromJson<Mapping>(data);
            break;
        case 2:
            content_data_ = FromJson<Mappings>(data);
            break;
        default:
            content_data_ = FromJson<TagPair>(data);
            break;
    }
}

}  // namespace tarvel::repository
