#pragma once

#include <memory>
#include <vector>

#include "foundation/base/serialisation/Serialisable.h"

namespace tarvel {

// A list of objects of any kinds: what is exported or copied when more than one object is chosen. It has no lock.
class SerialisableList : public Serialisable<SerialisableList, SERIALISABLE_TYPE_LIST, 1> {
public:
    SerialisableList() = default;
    template <class T>
    explicit SerialisableList(const std::vector<std::shared_ptr<T>>& objects) {
        for (const auto& object : objects) Add(object);
    }

    void Add(SerialisablePtr object);

    // All members as one type; throws SerialisationException when there is one of another.
    template <class T>
    std::vector<std::shared_ptr<T>> As() const {
        std::vector<std::shared_ptr<T>> result;
        result.reserve(objects_.size());
        for (const SerialisablePtr& object : objects_) result.push_back(ExpectSerialisable<T>(object));
        return result;
    }

    const SerialisablePtr& operator[](size_t index) const { return objects_[index]; }
    auto begin() const { return objects_.begin(); }
    auto end() const { return objects_.end(); }
    size_t size() const { return objects_.size(); }
    bool empty() const { return objects_.empty(); }

protected:
    JsonValue GetSerialisableInfo() const override { return ToJson(objects_); }
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override {
        objects_ = FromJson<std::vector<SerialisablePtr>>(info);
    }

private:
    std::vector<SerialisablePtr> objects_;
};

}  // namespace tarvel
