#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "foundation/base/Mutex.h"
#include "foundation/base/serialisation/SerialisableDictionary.h"

namespace tarvel::client {

// The kinds of pages. The numbers are stored, and the client API reports them as "page_type".
enum ManagementType : int {
    MANAGEMENT_TYPE_DUMPER = 0,  // no page of this type can be made
    MANAGEMENT_TYPE_IMPORT_MULTIPLE_GALLERY = 1,
    MANAGEMENT_TYPE_IMPORT_SIMPLE_DOWNLOADER = 2,
    MANAGEMENT_TYPE_IMPORT_HDD = 3,
    MANAGEMENT_TYPE_IMPORT_WATCHER = 4,  // only in old sessions
    MANAGEMENT_TYPE_PETITIONS = 5,
    MANAGEMENT_TYPE_QUERY = 6,
    MANAGEMENT_TYPE_IMPORT_URLS = 7,
    MANAGEMENT_TYPE_DUPLICATE_FILTER = 8,
    MANAGEMENT_TYPE_IMPORT_MULTIPLE_WATCHER = 9,
    MANAGEMENT_TYPE_PAGE_OF_PAGES = 10,  // only in the page tree of the client API
};

// The state of one page that a session stores: its name, its type, and what its management panel works with.
//
//     bool synchronised = controller.GetVariable<bool>("synchronised");
//     std::shared_ptr<MediaSort> sort = controller.GetVariable<MediaSort>("media_sort");
//     controller.SetVariable("media_sort", std::make_shared<MediaSort>(chosen));
//
// Keys: "file_service" and "page" on all pages, "petition_service". Variables: "media_sort" and "media_collect" on all
// pages, "file_search_context", "search_enabled", "synchronised", "both_files_match", and the importers "hdd_import",
// "simple_downloader_import", "multiple_gallery_import", "multiple_watcher_import" and "urls_import".
//
// Thread-safe: a worker serialises the session while the page is in use. An object without a lock of its own (all but
// the importers) must therefore not be changed once it is set; set a new one instead.
class ManagementController : public Serialisable<ManagementController, SERIALISABLE_TYPE_MANAGEMENT_CONTROLLER, 10> {
public:
    explicit ManagementController(std::string page_name = "page");

    std::string GetPageName() const;
    void SetPageName(std::string name);

    std::optional<ManagementType> GetType() const;
    void SetType(ManagementType type);  // also resets "media_sort" to its default

    Bytes GetKey(const std::string& name) const;  // throws DataMissing for an unknown name
    void SetKey(const std::string& name, Bytes key);

    // Returns a plain value, or a shared_ptr if T is a serialisable object. Throws DataMissing for an unknown name.
    template <class T>
    auto GetVariable(const std::string& name) const {
        return GetItem(name).As<T>();
    }
    // Takes a plain value, or a shared_ptr to a serialisable object.
    template <class T>
    void SetVariable(const std::string& name, const T& value) {
        if constexpr (std::is_convertible_v<const T&, std::shared_ptr<const SerialisableBase>>) {
            SetSerialisable(name,
                            std::const_pointer_cast<SerialisableBase>(std::shared_ptr<const SerialisableBase>(value)));
        } else {
            SetSimple(name, ToJson(value));
        }
    }
    bool HasVariable(const std::string& name) const;

    bool IsImporter() const;
    std::pair<int64_t, int64_t> GetValueRange() const;  // the importer's progress; (0, 0) without an importer
    JsonMap GetAPIInfoDict(bool simple) const;

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;
    std::pair<int, JsonValue> UpdateSerialisableInfo(int version, JsonValue old_info) override;

private:
    SerialisableItem GetItem(const std::string& name) const;
    void SetSimple(const std::string& name, JsonValue value);
    void SetSerialisable(const std::string& name, SerialisablePtr object);
    // The importer's variable name and the importer, which is null if there is none.
    std::pair<std::string, SerialisablePtr> FindImporter() const;

    // Ordered maps keep the stored form repeatable, so that an unchanged session is not written again.
    struct State {
        std::string page_name;
        std::optional<ManagementType> type;
        std::map<std::string, Bytes> keys;
        std::map<std::string, JsonValue> simples;
        std::map<std::string, SerialisablePtr> serialisables;
    };

    mutable Mutex lock_;  // never held while an importer is called
    State state_ GUARDED_BY(lock_);
};

using ManagementControllerPtr = std::shared_ptr<ManagementController>;

// Older versions put "[USER]" before the names that the user gave.
std::string RemoveUserPrefix(std::string_view page_name);

}  // namespace tarvel::client
