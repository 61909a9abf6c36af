#include "client/downloader/importers/MultipleGalleryImport.h"

#include <fmt/format.h>

#include "client/core/import_options/FileImportOptions.h"
#include "client/core/import_options/TagImportOptions.h"
#include "client/core/options/LegacyOptions.h"
#include "client/downloader/domains/GalleryIdentifier.h"
#include "client/downloader/domains/NetworkDomainManager.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Print.h"

namespace tarvel::client {

namespace {

// Version 3: gallery identifier, stream identifiers, current query, pending queries, file limit, gallery paused, files
// paused, file import options, tag import options, gallery log, file queue.
JsonValue ConvertSingleQueueToImports(StoredFields& old) {
    std::vector<GalleryImportPtr> imports;
    if (auto cache = FromJson<FileSeedCachePtr>(old[10]); cache->size() > 0) {
        auto import = std::make_shared<GalleryImport>("queue brought from old page", "updated from old system",
                                                      std::vector<std::string>(), true, true);
        import->SetFileLimit(FromJson<std::optional<int64_t>>(old[4]));
        import->SetFileImportOptions(FromJson<FileImportOptionsPtr>(old[7]));
        import->SetTagImportOptions(FromJson<TagImportOptionsPtr>(old[8]));
        import->SetGallerySeedLog(FromJson<GallerySeedLogPtr>(old[9]));
        import->SetFileSeedCache(cache);
        imports.push_back(import);
    }
    return ToJsonList(old[0], std::nullopt, old[4], old[7], old[8], ToSerialisableListTuple(imports));
}

}  // namespace

JsonValue MultipleGalleryImport::QueueStartSettings::ToJson() const {
    return ToJsonList(start_file_queues_paused, start_gallery_queues_paused, merge_simultaneous_pends_to_one_importer);
}

MultipleGalleryImport::QueueStartSettings MultipleGalleryImport::QueueStartSettings::FromJson(const JsonValue& value) {
    QueueStartSettings settings;
    ReadJsonList(value, settings.start_file_queues_paused, settings.start_gallery_queues_paused,
                 settings.merge_simultaneous_pends_to_one_importer);
    return settings;
}

MultipleGalleryImport::MultipleGalleryImport(GUGKeyAndName gug_key_and_name)
    : gug_key_and_name_(std::move(gug_key_and_name)), file_limit_(GetImportLegacyOptions()->gallery_file_limit) {}

std::vector<MultipleGalleryImport::Search> MultipleGalleryImport::GenerateSearches(
    const std::vector<std::string>& query_texts) {
    const NetworkDomainManager& domains = GetImportContext().domains();
    GUGPtr gug = domains.GetGUG(GetGUGKeyAndName());
    if (!gug) {
        ShowText(fmt::format("Could not find a Gallery URL Generator for \"{}\"!", GetGUGKeyAndName().second));
        return {};
    }
    SetGUGKeyAndName(gug->GetGUGKeyAndName());

    std::vector<Search> searches;
    for (const std::string& query_text : query_texts) {
        searches.push_back({query_text, gug->GenerateGalleryURLs(query_text, domains)});
        if (searches.back().urls.empty()) {
            ShowText(fmt::format("The Gallery URL Generator \"{}\" did not produce any URLs!", gug->GetName()));
            return {};
        }
    }
    if (searches.size() < 2 || !GetQueueStartSettings().merge_simultaneous_pends_to_one_importer) return searches;

    Search merged{fmt::format("{} queries", ToHumanInt(std::ssize(searches))), {}};
    for (const Search& search : searches) merged.urls.insert(merged.urls.end(), search.urls.begin(), search.urls.end());
    return {merged};
}

std::vector<GalleryImportPtr> MultipleGalleryImport::PendQueries(const std::vector<std::string>& query_texts) {
    const std::vector<Search> searches = GenerateSearches(query_texts);
    const QueueStartSettings settings = GetQueueStartSettings();
    std::vector<GalleryImportPtr> imports;
    for (const Search& search : searches) {
        imports.push_back(std::make_shared<GalleryImport>(search.query_text, GetGUGKeyAndName().second, search.urls,
                                                          settings.start_file_queues_paused,
                                                          settings.start_gallery_queues_paused));
    }

    Lock lock(lock_);
    for (const GalleryImportPtr& import : imports) {
        import->SetFileLimit(file_limit_);
        import->SetFileImportOptions(file_import_options_);
        import->SetTagImportOptions(tag_import_options_);
        if (page_key_) import->Start(*page_key_, false);
        AddImporter(import);
        if (importers_.size() == 1) highlighted_ = import;
    }
    return imports;
}

void MultipleGalleryImport::RemoveGalleryImport(const Bytes& gallery_import_key) {
    Lock lock(lock_);
    RemoveImporter(gallery_import_key);
}

std::vector<GalleryImportPtr> MultipleGalleryImport::GetGalleryImports() const {
    Lock lock(lock_);
    return GetImporters<GalleryImport>();
}

int64_t MultipleGalleryImport::GetNumGalleryImports() const {
    Lock lock(lock_);
    return std::ssize(importers_);
}

GUGKeyAndName MultipleGalleryImport::GetGUGKeyAndName() const {
    Lock lock(lock_);
    return gug_key_and_name_;
}

void MultipleGalleryImport::SetGUGKeyAndName(GUGKeyAndName gug_key_and_name) {
    Lock lock(lock_);
    gug_key_and_name_ = std::move(gug_key_and_name);
}

std::string MultipleGalleryImport::GetInitialSearchText() const {
    return GetImportContext().domains().GetInitialSearchText(GetGUGKeyAndName());
}

std::optional<int64_t> MultipleGalleryImport::GetFileLimit() const {
    Lock lock(lock_);
    return file_limit_;
}

void MultipleGalleryImport::SetFileLimit(std::optional<int64_t> limit) {
    Lock lock(lock_);
    file_limit_ = limit;
}

MultipleGalleryImport::QueueStartSettings MultipleGalleryImport::GetQueueStartSettings() const {
    Lock lock(lock_);
    return start_settings_;
}

void MultipleGalleryImport::SetQueueStartSettings(QueueStartSettings settings) {
    Lock lock(lock_);
    start_settings_ = settings;
}

JsonValue MultipleGalleryImport::GetSerialisableInfo() const {
    JsonValue imports = ToStoredFields(SERIALISABLE_TYPE_LIST, 1, GetGalleryImports());
    Lock lock(lock_);
    const auto highlighted_key = highlighted_ ? std::optional(highlighted_->GetKey()) : std::nullopt;
    return ToStoredFields(gug_key_and_name_, highlighted_key, file_limit_, start_settings_, file_import_options_,
                          tag_import_options_, std::move(imports));
}

void MultipleGalleryImport::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    std::optional<Bytes> highlighted_key;
    JsonValue imports;
    Lock lock(lock_);
    ReadJsonList(info, gug_key_and_name_, highlighted_key, file_limit_, start_settings_, file_import_options_,
                 tag_import_options_, imports);
    for (const GalleryImportPtr& import : FromSerialisableListTuple<GalleryImportPtr>(imports)) {
        AddImporter(import);
        if (import->GetKey() == highlighted_key) highlighted_ = import;
    }
}

std::pair<int, JsonValue> MultipleGalleryImport::UpdateSerialisableInfo(int version, JsonValue old_info) {
    StoredFields fields(std::move(old_info));
    switch (version) {
        case 1:
            fields.Erase(4);  // whether to get the tags of known files
            break;
        case 2:
            fields.Insert(9, GallerySeedLog().GetSerialisableTuple());
            break;
        case 3:
            return {4, ConvertSingleQueueToImports(fields)};
        case 4: {
            auto identifier = CreateFromSerialisableTuple<GalleryIdentifier>(fields[0]);
            fields[0] = ToJsonList(GenerateKey(), ConvertGalleryIdentifierToGUGName(*identifier));
            break;
        }
        case 5:
            fields.Insert(3, false);  // start file queues paused, and gallery queues
            fields.Insert(4, false);
            break;
        case 6:
            fields[3] = ToJsonList(fields[3], fields[4], false);
            fields.Erase(4);
            break;
        default:
            return SerialisableBase::UpdateSerialisableInfo(version, {});
    }
    return fields.AsVersion(version + 1);
}

}  // namespace tarvel::client
