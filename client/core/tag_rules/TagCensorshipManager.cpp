#include "client/core/tag_rules/TagCensorshipManager.h"

#include <algorithm>

#include "client/core/ClientConstants.h"
#include "client/core/Topics.h"
#include "client/core/tag_rules/TagSiblingsManager.h"
#include "foundation/base/text/Tags.h"
#include "foundation/runtime/database/TarvelDB.h"
#include "foundation/runtime/threads/Publisher.h"
#include "foundation/runtime/threads/SerialQueue.h"

namespace tarvel::client {

// What holds for the tags of one service.
class TagCensorshipManager::Rules {
public:
    Rules(const ServiceKeysToRules& rules, const TagSiblingsManager& siblings, const ServiceKey& service_key) {
        auto add = [&](const ServiceKey& key) {
            auto found = rules.find(key);
            return found == rules.end() ? nullptr : &found->second;
        };
        of_all_ = add(COMBINED_TAG_SERVICE_KEY);
        if (service_key != COMBINED_TAG_SERVICE_KEY) own_ = add(service_key);
        if (AllowEverything()) return;
        siblings_ = {siblings.GetGroups(service_key), siblings.GetGroups(COMBINED_TAG_SERVICE_KEY)};
    }

    bool AllowEverything() const { return !of_all_ && !own_; }
    bool NameOK(std::string_view tag) const { return Allows(of_all_, tag) && Allows(own_, tag); }
    bool TagOK(std::string_view tag) const {
        return NameOK(tag) && std::ranges::all_of(siblings_, [&](const auto& groups) {
                   const TagText* ideal = groups->FindIdeal(tag);
                   return !ideal || NameOK(*ideal);
               });
    }

    TagSet Filter(const TagSet& tags) const {
        if (AllowEverything()) return tags;
        std::vector<TagText> result;
        std::ranges::copy_if(tags, std::back_inserter(result), [this](const TagText& tag) { return TagOK(tag); });
        return TagSet(std::move(result));
    }

private:
    static bool Allows(const TagCensorshipRule* rule, std::string_view tag) {
        return !rule || CensorshipMatch(tag, rule->tags) != rule->blacklist;
    }

    const TagCensorshipRule* of_all_ = nullptr;
    const TagCensorshipRule* own_ = nullptr;
    std::vector<std::shared_ptr<const SiblingGroups>> siblings_;
};

void TagCensorshipManager::Refresh(TarvelDB& db, SerialQueue* queue) {
    bool first = db_.exchange(&db) == nullptr;
    if (first) {
        publisher_.sub(topic::notify_new_tag_censorship, weak_from_this(), [this, queue] {
            QueueOrRun(queue, [self = shared_from_this()] {
                self->RefreshData();
                self->publisher_.pub(topic::notify_new_force_refresh_tags_data);
                self->publisher_.pub(topic::notify_edited_tag_rules);  // a hidden tag is no parent
            });
        });
        publisher_.sub(topic::notify_new_siblings_gui, weak_from_this(), [this] {
            if (!rules_.Load()->empty()) publisher_.pub(topic::notify_new_force_refresh_tags_data);
        });
    }
    RefreshData();
}

void TagCensorshipManager::RefreshData() {
    Lock lock(refresh_lock_);
    auto rules = std::make_shared<ServiceKeysToRules>();
    for (TagCensorshipRule& rule : db_.load()->Read(action::tag_censorship, std::nullopt)) {
        ServiceKey service_key = rule.service_key;
        rules->insert_or_assign(std::move(service_key), std::move(rule));
    }
    rules_.Store(std::move(rules));
}

TagCensorshipRule TagCensorshipManager::GetInfo(const ServiceKey& service_key) const {
    auto rules = rules_.Load();
    auto found = rules->find(service_key);
    return found == rules->end() ? TagCensorshipRule{service_key, true, {}} : found->second;
}

bool TagCensorshipManager::TagOK(const ServiceKey& service_key, std::string_view tag) const {
    auto rules = rules_.Load();
    return Rules(*rules, siblings_, service_key).TagOK(tag);
}

TagSet TagCensorshipManager::FilterTags(const ServiceKey& service_key, const TagSet& tags) const {
    auto rules = rules_.Load();
    return Rules(*rules, siblings_, service_key).Filter(tags);
}

StatusesToPairs TagCensorshipManager::FilterStatusesToPairs(const ServiceKey& service_key,
                                                            StatusesToPairs statuses_to_pairs) const {
    auto all_rules = rules_.Load();
    Rules rules(*all_rules, siblings_, service_key);
    if (rules.AllowEverything()) return statuses_to_pairs;
    for (auto& [status, pairs] : statuses_to_pairs) {
        std::erase_if(pairs,
                      [&](const TagPair& pair) { return !rules.NameOK(pair.first) || !rules.NameOK(pair.second); });
    }
    return statuses_to_pairs;
}

void TagCensorshipManager::FilterServiceKeysToStatusesToTags(std::map<ServiceKey, StatusesToTags>& tags) const {
    auto all_rules = rules_.Load();
    if (all_rules->empty()) return;
    for (auto& [service_key, statuses_to_tags] : tags) {
        Rules rules(*all_rules, siblings_, service_key);
        if (rules.AllowEverything()) continue;
        for (TagSet& of_status : statuses_to_tags.tags) of_status = rules.Filter(of_status);
    }
}

}  // namespace tarvel::client
