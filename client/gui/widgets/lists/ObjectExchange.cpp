#include "client/gui/widgets/lists/ObjectExchange.h"

#include <algorithm>
#include <set>

#include <fmt/format.h>

#include "client/core/stored/PNGObjects.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/questions/EditChooseMultiple.h"
#include "client/gui/widgets/questions/PngExportPanels.h"
#include "foundation/base/serialisation/SerialisableList.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

void Flatten(const SerialisablePtr& object, std::vector<SerialisablePtr>& objects) {
    if (const auto* list = dynamic_cast<const SerialisableList*>(object.get())) {
        for (const SerialisablePtr& member : *list) Flatten(member, objects);
    } else {
        objects.push_back(object);
    }
}

// Null for none.
std::shared_ptr<const SerialisableBase> Combine(const ObjectExchange::Objects& objects) {
    if (objects.size() <= 1) return objects.empty() ? nullptr : objects.front();
    auto list = std::make_shared<SerialisableList>();
    for (const auto& object : objects) list->Add(std::const_pointer_cast<SerialisableBase>(object));
    return list;
}

}  // namespace

ObjectExchange::ObjectExchange(wxWindow* window, std::vector<Importer> importers, std::function<Objects()> get_selected,
                               std::function<void()> after_import)
    : window_(window),
      importers_(std::move(importers)),
      get_selected_(std::move(get_selected)),
      after_import_(std::move(after_import)) {}

MenuItems ObjectExchange::GetExportMenuItems() {
    MenuItems items = {
        MenuItem::Normal("to clipboard", "Serialise the selected data and put it on your clipboard.",
                         [this] { ExportToClipboard(); }),
        MenuItem::Normal(
            "to png",
            "Serialise the selected data and encode it to an image file you can easily share with other tarvel users.",
            [this] { ExportToPng(); }),
    };
    if (std::ranges::all_of(importers_, &Importer::named)) {
        items.push_back(MenuItem::Normal("to pngs",
                                         "Serialise the selected data and encode it to multiple image files you can "
                                         "easily share with other tarvel users.",
                                         [this] { ExportToPngs(); }));
    }
    return items;
}

MenuItems ObjectExchange::GetImportMenuItems(std::string from_pngs_label) {
    return {
        MenuItem::Normal("from clipboard", "Load a data from text in your clipboard.",
                         [this] { ImportFromClipboard(); }),
        MenuItem::Normal(std::move(from_pngs_label), "Load a data from an encoded png.",
                         [this] {
                             const auto alive = GetWindowToken(window_);
                             const auto paths = ChooseFiles(window_, "select the png or pngs with the encoded data",
                                                            "PNG (*.png)|*.png");
                             if (!alive.expired()) ImportPngs(paths);
                         }),
    };
}

ObjectExchange::Objects ObjectExchange::GetObjectsToExport() const {
    Objects objects = get_selected_();
    for (auto& object : objects) object = object->DuplicateForOthers();
    return objects;
}

void ObjectExchange::ExportToClipboard() {
    if (auto object = Combine(GetObjectsToExport())) ToClipboard(object->DumpToString());
}

void ObjectExchange::ExportToPng() {
    if (auto object = Combine(GetObjectsToExport())) ReviewInDialog<PngExportPanel>(window_, "export to png", object);
}

void ObjectExchange::ExportToPngs() {
    PngsExportPanel::Objects objects;
    for (const auto& object : GetObjectsToExport())
        objects.push_back(std::dynamic_pointer_cast<const SerialisableBaseNamed>(object));
    if (objects.size() < 2) return ExportToPng();
    ReviewInDialog<PngsExportPanel>(window_, "export to pngs", std::move(objects));
}

void ObjectExchange::Duplicate() {
    if (auto object = Combine(get_selected_())) ImportObject(object->Duplicate());
}

void ObjectExchange::ImportFromClipboard() {
    std::string text;
    SerialisablePtr object;
    try {
        text = GetClipboardText();
    } catch (const TarvelException& error) {
        return ShowMessageBox(window_, error.what());
    }
    try {
        object = CreateFromString(text);
    } catch (const std::exception&) {
        return ShowMessageBox(window_, "I could not understand what was in the clipboard");
    }
    ImportObject(object);
}

void ObjectExchange::ImportPngs(const std::vector<std::filesystem::path>& paths) {
    const auto alive = GetWindowToken(window_);
    for (const std::filesystem::path& path : paths) {
        Bytes payload;
        SerialisablePtr object;
        try {
            payload = LoadFromPng(path);
        } catch (const TarvelException& error) {
            return ShowMessageBox(window_, error.what());
        }
        try {
            object = CreateFromNetworkBytes(payload);
        } catch (const std::exception&) {
            return ShowMessageBox(window_, bad_payload_message_);
        }
        ImportObject(object);
        if (alive.expired()) return;
    }
}

void ObjectExchange::ImportObject(const SerialisablePtr& imported) {
    std::vector<SerialisablePtr> objects;
    Flatten(imported, objects);

    const auto alive = GetWindowToken(window_);
    std::set<std::string> refused_types;
    for (const SerialisablePtr& object : objects) {
        auto importer = std::ranges::find(importers_, object->GetSerialisableType(), &Importer::type);
        if (importer == importers_.end()) {
            refused_types.insert(GetSerialisableTypeName(object->GetSerialisableType()));
            continue;
        }
        importer->add(object);
        if (alive.expired()) return;
    }
    after_import_();

    if (refused_types.empty()) return;
    std::vector<std::string> permitted_types;
    for (const Importer& importer : importers_) permitted_types.emplace_back(GetSerialisableTypeName(importer.type));
    ShowMessageBox(window_, fmt::format("The imported objects included these types:\n\n{}\n\nWhereas this control only "
                                        "allows:\n\n{}",
                                        JoinTexts(refused_types, "\n"), JoinTexts(permitted_types, "\n")));
}

MenuItems GetDefaultsMenuItems(wxWindow* window, std::function<DefaultAdders()> get_defaults,
                               std::function<void()> after_adding) {
    const auto add_all = [=] {
        for (const auto& [label, add] : get_defaults()) add();
        after_adding();
    };
    const auto add_some = [=] {
        std::vector<CheckChoice<std::function<void()>>> choices;
        for (auto& [label, add] : get_defaults()) choices.push_back({std::move(label), std::move(add)});
        const auto chosen = ChooseMultiple(window, "select the defaults to add", std::move(choices));
        if (!chosen) return;
        for (const auto& add : *chosen) add();
        after_adding();
    };
    return {MenuItem::Normal("add them all", "Load all the defaults.", add_all),
            MenuItem::Normal("select from a list", "Load some of the defaults.", add_some)};
}

}  // namespace tarvel::client
