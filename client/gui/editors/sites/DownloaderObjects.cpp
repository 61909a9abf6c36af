#include "client/gui/editors/sites/DownloaderObjects.h"

#include <fmt/format.h>

#include "foundation/base/StableSort.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

constexpr size_t MAX_SUMMARIES = 20;

// Calls the function with the list of each kind. `Objects` may be const.
template <class Objects, class Function>
void ForEachKind(Objects& objects, const Function& function) {
    function(objects.gugs);
    function(objects.url_classes);
    function(objects.parsers);
    function(objects.login_scripts);
    function(objects.domain_metadatas);
}

std::string GetSafeSummary(const DownloaderObject& object) {
    DownloaderObjects one;
    one.Add(object);
    std::string summary;
    ForEachKind(one, [&](const auto& list) {
        if (!list.empty()) summary = list.front()->GetSafeSummary();
    });
    return summary;
}

}  // namespace

bool DownloaderObjects::Add(const DownloaderObject& object) {
    bool added = false;
    ForEachKind(*this, [&]<class Kind>(std::vector<std::shared_ptr<Kind>>& list) {
        if (auto typed = std::dynamic_pointer_cast<Kind>(object)) {
            list.push_back(std::move(typed));
            added = true;
        }
    });
    return added;
}

std::vector<DownloaderObject> DownloaderObjects::GetAll() const {
    std::vector<DownloaderObject> all;
    ForEachKind(*this, [&](const auto& list) { all.insert(all.end(), list.begin(), list.end()); });
    return all;
}

void DownloaderObjects::SortByName() {
    ForEachKind(*this, [](auto& list) {
        StableSort(list, [](const auto& a, const auto& b) {
            return GetDownloaderObjectName(*a) < GetDownloaderObjectName(*b);
        });
    });
}

std::string GetDownloaderObjectName(const SerialisableBase& object) {
    if (const auto* package = dynamic_cast<const DomainMetadataPackage*>(&object)) return package->GetDomain();
    return dynamic_cast<const SerialisableBaseNamed&>(object).GetName();
}

std::string SummariseDownloaderObjects(const std::vector<DownloaderObject>& objects) {
    std::vector<std::string> lines;
    for (size_t i = 0; i < std::min(objects.size(), MAX_SUMMARIES); ++i) lines.push_back(GetSafeSummary(objects[i]));
    if (objects.size() > MAX_SUMMARIES)
        lines.push_back(
            fmt::format("(and {} others)", ToHumanInt(static_cast<int64_t>(objects.size() - MAX_SUMMARIES))));
    return JoinTexts(lines, "\n");
}

}  // namespace tarvel::client
