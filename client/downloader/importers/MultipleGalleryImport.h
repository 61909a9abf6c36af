#pragma once

#include <optional>
#include <string>
#include <vector>

#include "client/downloader/domains/GalleryURLGenerator.h"
#include "client/downloader/importers/GalleryImport.h"
#include "client/downloader/importers/MultipleImporter.h"

namespace tarvel::client {

// The model of a gallery downloader page: one GalleryImport for each query. Thread-safe like MultipleImporter.
class MultipleGalleryImport : public Serialisable<MultipleGalleryImport, SERIALISABLE_TYPE_MULTIPLE_GALLERY_IMPORT, 7>,
                              public MultipleImporter {
public:
    struct QueueStartSettings {
        bool start_file_queues_paused = false;
        bool start_gallery_queues_paused = false;
        bool merge_simultaneous_pends_to_one_importer = false;
        bool operator==(const QueueStartSettings&) const = default;

        JsonValue ToJson() const;
        static QueueStartSettings FromJson(const JsonValue& value);
    };

    explicit MultipleGalleryImport(GUGKeyAndName gug_key_and_name = {GenerateKey(), "unknown source"});

    void Start(const Bytes& page_key) override { StartImporters<GalleryImport>(page_key); }

    // Returns the new imports. When the generator is missing or a query gives no URL, it tells the user and makes none.
    // Throws GUGException and URLClassException for a faulty generator.
    std::vector<GalleryImportPtr> PendQueries(const std::vector<std::string>& query_texts);
    void RemoveGalleryImport(const Bytes& gallery_import_key);
    std::vector<GalleryImportPtr> GetGalleryImports() const;
    int64_t GetNumGalleryImports() const;
    double GetLastTimeImportsChanged() const { return GetLastTimeImportersChanged(); }

    GalleryImportPtr GetHighlightedGalleryImport() const { return GetHighlighted<GalleryImport>(); }
    void SetHighlightedGalleryImport(const GalleryImportPtr& gallery_import) { SetHighlighted(gallery_import); }

    // The settings of imports that are made later.
    GUGKeyAndName GetGUGKeyAndName() const;
    void SetGUGKeyAndName(GUGKeyAndName gug_key_and_name);
    std::string GetInitialSearchText() const;
    std::optional<int64_t> GetFileLimit() const;
    void SetFileLimit(std::optional<int64_t> limit);
    QueueStartSettings GetQueueStartSettings() const;
    void SetQueueStartSettings(QueueStartSettings settings);

    JsonMap GetAPIInfoDict(bool simple) const override { return DescribeImporters("gallery_imports", simple); }

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;
    std::pair<int, JsonValue> UpdateSerialisableInfo(int version, JsonValue old_info) override;

private:
    struct Search {
        std::string query_text;
        std::vector<std::string> urls;
    };
    std::vector<Search> GenerateSearches(const std::vector<std::string>& query_texts);

    GUGKeyAndName gug_key_and_name_ GUARDED_BY(lock_);
    std::optional<int64_t> file_limit_ GUARDED_BY(lock_);
    QueueStartSettings start_settings_ GUARDED_BY(lock_);
};

}  // namespace tarvel::client
