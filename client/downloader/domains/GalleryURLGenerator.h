#pragma once

#include <memory>
#include <string>
#include <vector>

#include "foundation/base/model/Keys.h"
#include "foundation/base/serialisation/Serialisable.h"

namespace tarvel::client {

class NetworkDomainManager;

// How importers refer to a generator: it is found by its key, and failing that by its name.
using GUGKeyAndName = std::pair<Bytes, std::string>;

// A gallery URL generator ("GUG") of either kind: turns what the user searches for into the URLs of the first gallery
// pages. Generators are plain values; those that the domain manager shares are const, so edit a copy.
class GUGBase : public SerialisableBaseNamed {
public:
    using SerialisableBaseNamed::SerialisableBaseNamed;

    Bytes gug_key = GenerateKey();
    std::string initial_search_text = "search tags";

    const Bytes& GetGUGKey() const { return gug_key; }
    GUGKeyAndName GetGUGKeyAndName() const { return {gug_key, name_}; }
    void SetGUGKeyAndName(GUGKeyAndName key_and_name) { std::tie(gug_key, name_) = std::move(key_and_name); }
    void RegenerateGUGKey() { gug_key = GenerateKey(); }
    const std::string& GetInitialSearchText() const { return initial_search_text; }

    // `domains` resolves the members of a nested generator. Both throw GUGException.
    virtual std::vector<std::string> GenerateGalleryURLs(std::string_view query_text,
                                                         const NetworkDomainManager& domains) const = 0;
    virtual std::vector<std::string> GetExampleURLs(const NetworkDomainManager& domains) const = 0;
    // Whether there is a parser for what it generates.
    virtual bool IsFunctional(const NetworkDomainManager& domains) const = 0;
    virtual std::string GetSafeSummary() const = 0;
    virtual std::shared_ptr<GUGBase> Copy() const = 0;
};
using GUGPtr = std::shared_ptr<const GUGBase>;

// Puts the search terms into a URL template.
class GalleryURLGenerator
    : public Serialisable<GalleryURLGenerator, SERIALISABLE_TYPE_GALLERY_URL_GENERATOR, 1, GUGBase> {
public:
    using Serialisable::Serialisable;

    std::string url_template = "https://example.com/search?q=%tags%&index=0";
    std::string replacement_phrase = "%tags%";
    std::string search_terms_separator = "+";
    std::string example_search_text = "blue_eyes blonde_hair";

    std::string GenerateGalleryURL(std::string_view query_text) const;  // throws GUGException
    std::string GetExampleURL() const { return GenerateGalleryURL(example_search_text); }
    auto GetURLTemplateVariables() const {
        return std::tuple(url_template, replacement_phrase, search_terms_separator, example_search_text);
    }

    std::vector<std::string> GenerateGalleryURLs(std::string_view query_text,
                                                 const NetworkDomainManager& domains) const override;
    std::vector<std::string> GetExampleURLs(const NetworkDomainManager& domains) const override;
    bool IsFunctional(const NetworkDomainManager& domains) const override;
    std::string GetSafeSummary() const override;
    std::shared_ptr<GUGBase> Copy() const override { return std::make_shared<GalleryURLGenerator>(*this); }

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;
};

// Stands for several generators, so that one query searches several sites. Members that are missing, or that are
// nested themselves, are skipped.
class NestedGalleryURLGenerator
    : public Serialisable<NestedGalleryURLGenerator, SERIALISABLE_TYPE_NESTED_GALLERY_URL_GENERATOR, 1, GUGBase> {
public:
    using Serialisable::Serialisable;

    std::vector<GUGKeyAndName> gug_keys_and_names;

    std::vector<Bytes> GetGUGKeys() const;
    std::vector<std::string> GetGUGNames() const;
    const std::vector<GUGKeyAndName>& GetGUGKeysAndNames() const { return gug_keys_and_names; }
    // Gives each member the current key and name of its generator, and removes members that have none.
    void RepairGUGs(const std::vector<GUGPtr>& available_gugs);

    std::vector<std::string> GenerateGalleryURLs(std::string_view query_text,
                                                 const NetworkDomainManager& domains) const override;
    std::vector<std::string> GetExampleURLs(const NetworkDomainManager& domains) const override;
    bool IsFunctional(const NetworkDomainManager& domains) const override;
    std::string GetSafeSummary() const override;
    std::shared_ptr<GUGBase> Copy() const override { return std::make_shared<NestedGalleryURLGenerator>(*this); }

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;

private:
    std::vector<std::shared_ptr<const GalleryURLGenerator>> FindMembers(const NetworkDomainManager& domains) const;
};

// The generator with that key, else the one with that name, else null.
GUGPtr FindGUG(const std::vector<GUGPtr>& gugs, const GUGKeyAndName& key_and_name);

}  // namespace tarvel::client
