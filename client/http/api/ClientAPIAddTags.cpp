#include <charconv>

#include <fmt/format.h>

#include "client/core/services/ServicesManager.h"
#include "client/core/tag_rules/TagRules.h"
#include "client/http/api/TarvelResourceClientAPI.h"
#include "client/http/api/TarvelServiceClientAPI.h"
#include "client/media/db_actions/WriteContentUpdates.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/text/Tags.h"

namespace tarvel::client {

namespace {

using Tags = std::set<std::string>;

class TarvelResourceClientAPIRestrictedAddTags
    : public TarvelResourceClientAPIPermitted<CLIENT_API_PERMISSION_ADD_TAGS> {
public:
    using TarvelResourceClientAPIPermitted::TarvelResourceClientAPIPermitted;
};

class TarvelResourceClientAPIRestrictedAddTagsAddTags : public TarvelResourceClientAPIRestrictedAddTags {
public:
    using TarvelResourceClientAPIRestrictedAddTags::TarvelResourceClientAPIRestrictedAddTags;

    ResponseContext ThreadDoPOSTJob(TarvelRequest& request) override {
        const auto& arguments = request.parsed_request_args;
        Changes changes{.hashes = GetHashes(request),
                        .add_siblings_and_parents = arguments.GetValue<bool>("add_siblings_and_parents", true)};
        if (changes.hashes.empty()) throw BadRequestException("There were no hashes given!");

        using NamesToTags = std::map<std::string, std::vector<std::string>>;
        for (const auto& [name, tags] : arguments.GetValue<NamesToTags>("service_names_to_tags", {})) {
            ServiceKey service_key = FindTagService(name);
            AddUpdates(changes, service_key, IsLocal(service_key) ? CONTENT_UPDATE_ADD : CONTENT_UPDATE_PEND,
                       CleanTags(tags));
        }
        using NamesToActions = std::map<std::string, std::map<std::string, std::vector<JsonValue>>>;
        for (const auto& [name, actions] : arguments.GetValue<NamesToActions>("service_names_to_actions_to_tags", {})) {
            ServiceKey service_key = FindTagService(name);
            for (const auto& [action, tags] : actions) AddActionUpdates(changes, service_key, ReadAction(action), tags);
        }

        if (!changes.updates.empty()) WriteContentUpdatesSynchronous(context_.db, std::move(changes.updates));
        return ResponseContext(200);
    }

private:
    struct Changes {
        std::set<Hash> hashes;
        bool add_siblings_and_parents;
        ServiceKeysToContentUpdates updates = {};
    };

    static ContentUpdateAction ReadAction(std::string_view text) {
        int action = 0;
        auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), action);
        if (error != std::errc() || end != text.data() + text.size()) {
            throw BadRequestException(fmt::format("The action \"{}\" is not a number!", text));
        }
        return static_cast<ContentUpdateAction>(action);
    }

    bool IsLocal(const ServiceKey& service_key) const {
        return context_.services.GetServiceType(service_key) == LOCAL_TAG;
    }

    // What the kind of service does not know is left out.
    void AddActionUpdates(Changes& changes, const ServiceKey& service_key, ContentUpdateAction action,
                          const std::vector<JsonValue>& tags) const {
        bool fits = IsLocal(service_key)
                        ? Contains(std::array{CONTENT_UPDATE_ADD, CONTENT_UPDATE_DELETE}, action)
                        : Contains(std::array{CONTENT_UPDATE_PEND, CONTENT_UPDATE_RESCIND_PEND, CONTENT_UPDATE_PETITION,
                                              CONTENT_UPDATE_RESCIND_PETITION},
                                   action);
        if (!fits) return;
        std::map<std::string, Tags> reasons_to_tags;
        for (const JsonValue& entry : tags) {
            std::string reason = "Petitioned from API";
            std::string tag;
            try {
                if (action == CONTENT_UPDATE_PETITION && entry.is_array()) {
                    ReadJsonList(entry, tag, reason);
                } else {
                    tag = FromJson<std::string>(entry);
                }
            } catch (const SerialisationException&) {
                throw BadRequestException(fmt::format("Did not understand the tag {}!", DumpJson(entry)));
            }
            reasons_to_tags[reason].insert(tag);
        }
        for (const auto& [reason, some] : reasons_to_tags) {
            AddUpdates(changes, service_key, action, CleanTags(some), reason);
        }
    }

    void AddUpdates(Changes& changes, const ServiceKey& service_key, ContentUpdateAction action, Tags tags,
                    const std::string& reason = {}) const {
        bool adds = action == CONTENT_UPDATE_ADD || action == CONTENT_UPDATE_PEND;
        if (adds && changes.add_siblings_and_parents) {
            tags = context_.tag_rules.ExpandTags(service_key, context_.tag_rules.CollapseTags(service_key, tags));
        }
        std::optional<std::string> kept_reason;
        if (action == CONTENT_UPDATE_PETITION) kept_reason = reason;
        for (const std::string& tag : tags) {
            changes.updates[service_key].emplace_back(CONTENT_TYPE_MAPPINGS, action, MappingRow{tag, changes.hashes},
                                                      kept_reason);
        }
    }
};

class TarvelResourceClientAPIRestrictedAddTagsCleanTags : public TarvelResourceClientAPIRestrictedAddTags {
public:
    using TarvelResourceClientAPIRestrictedAddTags::TarvelResourceClientAPIRestrictedAddTags;
    ResponseContext ThreadDoGETJob(TarvelRequest& request) override {
        Tags tags = CleanTags(request.parsed_request_args.GetValue<std::vector<std::string>>("tags"));
        return AnswerJson({{"tags", ToJson(SortNumericTags({tags.begin(), tags.end()}))}});
    }
};

class TarvelResourceClientAPIRestrictedAddTagsGetTagServices : public TarvelResourceClientAPIRestrictedAddTags {
public:
    using TarvelResourceClientAPIRestrictedAddTags::TarvelResourceClientAPIRestrictedAddTags;
    ResponseContext ThreadDoGETJob(TarvelRequest&) override {
        return AnswerJson({{"local_tags", GetNames(LOCAL_TAG)}, {"tag_repositories", GetNames(TAG_REPOSITORY)}});
    }

private:
    JsonList GetNames(ServiceType type) const {
        JsonList names;
        for (const auto& service : context_.services.GetServices({type}, false))
            names.push_back(ToJson(service->GetName()));
        return names;
    }
};

}  // namespace

void TarvelServiceClientAPI::AddAddTagsPaths() {
    AddClientResource<TarvelResourceClientAPIRestrictedAddTagsAddTags>("add_tags/add_tags");
    AddClientResource<TarvelResourceClientAPIRestrictedAddTagsCleanTags>("add_tags/clean_tags");
    AddClientResource<TarvelResourceClientAPIRestrictedAddTagsGetTagServices>("add_tags/get_tag_services");
}

}  // namespace tarvel::client
