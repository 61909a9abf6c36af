#pragma once

#include <string>
#include <variant>
#include <vector>

#include "client/core/ClientConstants.h"
#include "foundation/base/serialisation/Serialisable.h"

namespace tarvel::client {

class KnownServices;
struct LegacyOptions;

// How a page orders its files: by something that the client knows of each file, by the tags of some namespaces, or by
// the rating on a service.
class MediaSort : public Serialisable<MediaSort, SERIALISABLE_TYPE_MEDIA_SORT, 1> {
public:
    using Namespaces = std::vector<std::string>;
    using Type = std::variant<FileSortType, Namespaces, ServiceKey>;

    explicit MediaSort(Type type = SORT_FILES_BY_FILESIZE, SortOrder order = SORT_ASC)
        : type_(std::move(type)), order_(order) {}

    const Type& GetType() const { return type_; }
    bool IsDescending() const { return order_ != SORT_ASC; }

    bool CanAsc() const;  // whether the direction can be chosen
    std::string GetSortTypeString(const KnownServices& services) const;

    struct AscStrings {
        const char* ascending;
        const char* descending;
        SortOrder default_order;
    };
    AscStrings GetSortAscStrings() const;

    friend bool operator==(const MediaSort& a, const MediaSort& b) {
        return a.type_ == b.type_ && a.IsDescending() == b.IsDescending();
    }

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;

private:
    Type type_;
    SortOrder order_;
};

// What menus offer to sort by: what is known of every file, the user's choices of namespaces, and the ratings.
std::vector<MediaSort::Type> GetSortTypeChoices(const LegacyOptions& options, const KnownServices& services);

}  // namespace tarvel::client
