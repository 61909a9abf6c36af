#include "client/gui/editors/sites/DownloaderObjects.h"

#include <fmt/format.h>
#include <unicode/uchar.h>
#include <unicode/utf8.h>

#include "foundation/base/StableSort.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

constexpr size_t MAX_SUMMARIES = 20;
constexpr size_t MAX_LINE_SIZE = 300;

// Calls the function with the list of each kind. `Objects` may be const.
template <class Objects, class Function>
void ForEachKind(Objects& objects, const Function& function) {
    function(objects.gugs);
    function(objects.url_classes);
    function(objects.parsers);
    function(objects.login_scripts);
    function(objects.domain_metadatas);
}

// The names come from strangers. Nothing in them may hide or reorder what follows, such as line breaks, marks that turn
// the writing direction or a thousand blanks.
std::string MakeHarmlessLine(std::string_view text) {
    std::string line;
    for (size_t at = 0; at < text.size();) {
        const size_t start = at;
        UChar32 c;
        U8_NEXT(text.data(), at, text.size(), c);
        const bool is_blank = c < 0 || u_isspace(c) || u_iscntrl(c) || u_charType(c) == U_FORMAT_CHAR;
        if (!is_blank) {
            line += text.substr(start, at - start);
        } else if (!line.ends_with(' ')) {
            line += ' ';
        }
    }
    if (line.size() <= MAX_LINE_SIZE) return line;
    // The sites stand at the end.
    return ReplaceInvalidUTF8(
        fmt::format("{} … {}", line.substr(0, MAX_LINE_SIZE / 2), line.substr(line.size() - MAX_LINE_SIZE / 2)));
}

std::string GetSafeSummary(const DownloaderObject& object) {
    DownloaderObjects one;
    one.Add(object);
    std::string summary;
    ForEachKind(one, [&](const auto& list) {
        if (!list.empty()) summary = MakeHarmlessLine(list.front()->GetSafeSummary());
    });
    return summary;
}

std::string GetSites(const std::string& summary) {
    const size_t separator = summary.rfind(" - ");
    return separator == std::string::npos ? summary : summary.substr(separator + 3);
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
    std::set<std::string> listed_sites, other_sites;
    for (const DownloaderObject& object : objects) {
        std::string summary = GetSafeSummary(object);
        const bool is_listed = lines.size() < MAX_SUMMARIES;
        (is_listed ? listed_sites : other_sites).insert(GetSites(summary));
        if (is_listed) lines.push_back(std::move(summary));
    }
    if (objects.size() > lines.size()) {
        std::string others = fmt::format("(and {} others", ToHumanInt(std::ssize(objects) - std::ssize(lines)));
        std::erase_if(other_sites, [&](const std::string& site) { return listed_sites.contains(site); });
        if (!other_sites.empty()) others += fmt::format(", also for {}", JoinTexts(other_sites, ", "));
        lines.push_back(others + ")");
    }
    return JoinTexts(lines, "\n");
}

}  // namespace tarvel::client
