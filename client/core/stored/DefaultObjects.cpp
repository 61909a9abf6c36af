#include "client/core/stored/DefaultObjects.h"

#include "client/core/stored/PNGObjects.h"
#include "foundation/base/TextLookup.h"
#include "foundation/base/serialisation/SerialisableList.h"

namespace tarvel::client {

std::vector<SerialisablePtr> GetDefaultObjectsFromPNGs(const std::filesystem::path& folder,
                                                       const std::vector<SerialisableType>& allowed_types) {
    std::vector<SerialisablePtr> result;
    auto add = [&](const SerialisablePtr& object) {
        if (Contains(allowed_types, object->GetSerialisableType())) result.push_back(object);
    };
    std::error_code no_folder;
    for (const auto& entry : std::filesystem::directory_iterator(folder, no_folder)) {
        try {
            SerialisablePtr object = CreateFromNetworkBytes(LoadFromPng(entry.path()));
            if (auto list = std::dynamic_pointer_cast<SerialisableList>(object)) {
                for (const SerialisablePtr& member : *list) add(member);
            } else {
                add(object);
            }
        } catch (const ShutdownException&) {
            throw;
        } catch (const std::exception&) {
        }
    }
    return result;
}

}  // namespace tarvel::client
