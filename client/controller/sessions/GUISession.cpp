#include "client/controller/sessions/GUISession.h"

#include <fmt/format.h>

#include "foundation/base/ReportErrors.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

constexpr size_t MAX_SHOWN_DATA = 2000;  // characters; a page may hold megabytes of hashes

// Converts each element. One that fails is reported with the introduction and its description, and left out.
template <class Results, class Elements, class Convert, class Describe>
Results ConvertEach(const Elements& elements, Convert convert, std::string_view introduction, Describe describe) {
    Results results;
    for (const auto& element : elements) {
        ReportErrors([&] { results.push_back(convert(element)); },
                     [&] {
                         ShowText(introduction);
                         ShowText(CutToCodePoints(describe(element), MAX_SHOWN_DATA));
                         ShowException();
                     });
    }
    return results;
}

template <class Results, class Convert>
Results ReadEach(const JsonValue& entries, Convert convert) {
    return ConvertEach<Results>(AsList(entries), convert,
                                "A page failed to load! Its serialised data and error follows!",
                                [](const JsonValue& entry) { return boost::json::serialize(entry); });
}

JsonList WriteTuples(const PageTuples& tuples) {
    auto write = [](const PageTuple& tuple) {
        JsonList data;  // filled by moves, because the hashes are many
        if (tuple.IsPageOfPages()) {
            data.emplace_back(tuple.name);
            data.push_back(WriteTuples(tuple.pages));
        } else {
            data.push_back(tuple.management_controller->GetSerialisableTuple());
            data.push_back(ToJson(tuple.hashes));
        }
        JsonList entry;
        entry.emplace_back(tuple.IsPageOfPages() ? "pages" : "page");
        entry.push_back(std::move(data));
        return entry;
    };
    auto describe = [](const PageTuple& tuple) {
        if (tuple.IsPageOfPages()) return fmt::format("page of pages \"{}\"", tuple.name);
        return fmt::format("page \"{}\" with {} files", tuple.management_controller->GetPageName(),
                           tuple.hashes.size());
    };
    return ConvertEach<JsonList>(tuples, write,
                                 "Attempting to save a page to the session failed! Its data tuple and error follows! "
                                 "Please close it or see if you can clear any potentially invalid data from it!",
                                 describe);
}

PageTuples ReadTuples(const JsonValue& entries) {
    return ReadEach<PageTuples>(entries, [](const JsonValue& entry) {
        const std::string_view kind = AsText(At(entry, 0));
        const JsonValue& data = At(entry, 1);
        if (kind == "pages") {
            return PageTuple{.name = FromJson<std::string>(At(data, 0)), .pages = ReadTuples(At(data, 1))};
        }
        if (kind != "page") throw SerialisationException(fmt::format("\"{}\" is no kind of page!", kind));
        return PageTuple{.management_controller = CreateFromSerialisableTuple<ManagementController>(At(data, 0)),
                         .hashes = FromJson<std::vector<Hash>>(At(data, 1))};
    });
}

JsonList RemoveUserPrefixes(const JsonValue& entries) {
    return ReadEach<JsonList>(entries, [](const JsonValue& entry) {
        if (AsText(At(entry, 0)) != "pages") return entry;
        const JsonValue& data = At(entry, 1);
        return ToJsonList(
            "pages", ToJsonList(RemoveUserPrefix(AsText(At(data, 0))), JsonValue(RemoveUserPrefixes(At(data, 1)))));
    });
}

}  // namespace

bool IsReservedSessionName(std::string_view name) {
    return name.empty() || name == BLANK_SESSION_NAME || name == LAST_SESSION_NAME || name == EXIT_SESSION_NAME;
}

size_t CountPages(const PageTuples& tuples) {
    size_t count = 0;
    for (const PageTuple& tuple : tuples) count += tuple.IsPageOfPages() ? CountPages(tuple.pages) : 1;
    return count;
}

JsonValue GUISession::GetSerialisableInfo() const {
    return WriteTuples(page_tuples_);
}

void GUISession::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    page_tuples_ = ReadTuples(info);
}

std::pair<int, JsonValue> GUISession::UpdateSerialisableInfo(int version, JsonValue old_info) {
    switch (version) {
        case 1:
            return {2, ReadEach<JsonList>(old_info, [](const JsonValue& entry) {
                        auto controller = CreateFromSerialisableTuple<ManagementController>(At(entry, 1));
                        controller->SetPageName(FromJson<std::string>(At(entry, 0)));
                        return ToJsonList(controller, At(entry, 2));
                    })};
        case 2:
            return {3, ReadEach<JsonList>(old_info, [](const JsonValue& entry) { return ToJsonList("page", entry); })};
        case 3:
            return {4, RemoveUserPrefixes(old_info)};
        default:
            return Serialisable::UpdateSerialisableInfo(version, std::move(old_info));
    }
}

void RegisterSessionObjects() {
    RegisterSerialisable<ManagementController>();
    RegisterSerialisable<GUISession>();
}

}  // namespace tarvel::client
