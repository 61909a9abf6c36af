#pragma once

#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/downloader/network/LoginScriptDomain.h"
#include "client/downloader/parsing/PageParser.h"

namespace tarvel::client {

using DownloaderObject = std::shared_ptr<const SerialisableBase>;

// The definitions that users share as a downloader, by kind.
struct DownloaderObjects {
    std::vector<GUGPtr> gugs = {};
    std::vector<URLClassPtr> url_classes = {};
    std::vector<PageParserPtr> parsers = {};
    std::vector<LoginScriptPtr> login_scripts = {};
    std::vector<DomainMetadataPackagePtr> domain_metadatas = {};

    bool Add(const DownloaderObject& object);      // false for an object of another kind
    std::vector<DownloaderObject> GetAll() const;  // in the order of the fields
    void SortByName();
};

// The name; for domain metadata, the domain.
std::string GetDownloaderObjectName(const SerialisableBase& object);

// The safe summaries of the first twenty objects, a line each, and how many others there are, with their sites. Safe to
// show whoever wrote the objects.
std::string SummariseDownloaderObjects(const std::vector<DownloaderObject>& objects);

}  // namespace tarvel::client
