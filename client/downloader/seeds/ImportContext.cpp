#include "client/downloader/seeds/ImportContext.h"

#include <atomic>

#include "client/core/import_options/TagImportOptions.h"
#include "client/downloader/network/NetworkEngine.h"
#include "client/media/store/FileImportJob.h"

namespace tarvel::client {

namespace {

std::atomic<const ImportContext*> current_context{nullptr};

}  // namespace

NetworkDomainManager& ImportContext::domains() const {
    return engine.domain_manager();
}

FileImportTools ImportContext::GetFileImportTools() const {
    return {db, files, options, legacy_options};
}

ScopedImportContext::ScopedImportContext(const ImportContext& context) : context_(context) {
    current_context = &context_;
}

ScopedImportContext::~ScopedImportContext() {
    const ImportContext* own = &context_;
    current_context.compare_exchange_strong(own, nullptr);
}

const ImportContext& GetImportContext() {
    const ImportContext* context = current_context;
    if (!context) throw ShutdownException("The importers are not running!");
    return *context;
}

const ClientOptions& GetImportOptions() {
    if (const ImportContext* context = current_context) return context->options;
    static const ClientOptions defaults;
    return defaults;
}

std::shared_ptr<const LegacyOptions> GetImportLegacyOptions() {
    const ImportContext* context = current_context;
    return context ? context->legacy_options.Load() : std::make_shared<const LegacyOptions>();
}

TagImportOptionsPtr MakeDefaultKindTagImportOptions() {
    auto options = std::make_shared<TagImportOptions>();
    options->is_default = true;
    return options;
}

}  // namespace tarvel::client
