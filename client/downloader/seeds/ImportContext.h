#pragma once

#include <memory>

#include "client/downloader/seeds/ImporterHost.h"

namespace tarvel {
class JobSchedulers;
class Publisher;
class TarvelDB;
template <class T>
class Snapshot;
}  // namespace tarvel

namespace tarvel::client {

class ClientFilesManager;
class ClientOptions;
class KnownServices;
class NetworkDomainManager;
class NetworkEngine;
class TagRules;
struct CheckerOptions;
struct FileImportOptions;
struct FileImportTools;
struct LegacyOptions;
struct TagImportOptions;

// Importers share their options with editors and workers, so the options are replaced and never changed.
using CheckerOptionsPtr = std::shared_ptr<const CheckerOptions>;
using FileImportOptionsPtr = std::shared_ptr<const FileImportOptions>;
using TagImportOptionsPtr = std::shared_ptr<const TagImportOptions>;

// What seeds and importers work with. They are stored objects, which the database builds without arguments deep inside
// other objects, so they find it through GetImportContext instead of their constructors. Everything in it is
// thread-safe.
struct ImportContext {
    TarvelDB& db;
    ClientFilesManager& files;
    const ClientOptions& options;
    const Snapshot<LegacyOptions>& legacy_options;
    const KnownServices& services;
    const TagRules& tag_rules;
    Publisher& publisher;
    JobSchedulers& schedulers;
    NetworkEngine& engine;
    ImporterHost& host;

    NetworkDomainManager& domains() const;
    FileImportTools GetFileImportTools() const;
};

// Makes a context the one of the process while this object lives. The controller owns it, and destroys it after all
// threads have ended.
class ScopedImportContext {
public:
    explicit ScopedImportContext(const ImportContext& context);
    ~ScopedImportContext();
    ScopedImportContext(const ScopedImportContext&) = delete;
    ScopedImportContext& operator=(const ScopedImportContext&) = delete;

private:
    const ImportContext context_;
};

// Throws ShutdownException when there is none.
const ImportContext& GetImportContext();

// The options in force, or the default ones while there is no context, as during a database update. Constructors and
// version steps use these; they never wait.
const ClientOptions& GetImportOptions();
std::shared_ptr<const LegacyOptions> GetImportLegacyOptions();

// Tag import options that stand for the default ones of each URL.
TagImportOptionsPtr MakeDefaultKindTagImportOptions();

}  // namespace tarvel::client
