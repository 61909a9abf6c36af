#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <string>
#include <type_traits>
#include <vector>

#include "client/gui/widgets/controls/MenuButtons.h"
#include "foundation/base/serialisation/Serialisable.h"

namespace tarvel::client {

// Export, import and duplication of the serialisable objects of a list, through the clipboard and PNG files. It belongs
// to the list's panel, over which it shows its dialogs. GUI thread only.
class ObjectExchange {
public:
    using Objects = std::vector<std::shared_ptr<const SerialisableBase>>;

    // A type of object that the list takes.
    struct Importer {
        int type;
        bool named;
        std::function<void(const SerialisablePtr&)> add;
    };
    // `add` is called with a std::shared_ptr to the imported object's own type.
    template <class... Types, class Add>
    static std::vector<Importer> MakeImporters(const Add& add) {
        return {Importer{Types::SERIALISABLE_TYPE, std::is_base_of_v<SerialisableBaseNamed, Types>,
                         [add](const SerialisablePtr& object) { add(ExpectSerialisable<Types>(object)); }}...};
    }

    ObjectExchange(wxWindow* window, std::vector<Importer> importers, std::function<Objects()> get_selected,
                   std::function<void()> after_import);

    MenuItems GetExportMenuItems();
    MenuItems GetImportMenuItems(std::string from_pngs_label);
    void Duplicate();
    // Stops at the first file that cannot be read.
    void ImportPngs(const std::vector<std::filesystem::path>& paths);

    // What is said of a PNG whose payload is no object.
    void SetBadPayloadMessage(std::string message) { bad_payload_message_ = std::move(message); }

private:
    Objects GetObjectsToExport() const;
    void ExportToClipboard();
    void ExportToPng();
    void ExportToPngs();
    void ImportFromClipboard();
    void ImportObject(const SerialisablePtr& object);

    wxWindow* const window_;
    const std::vector<Importer> importers_;
    const std::function<Objects()> get_selected_;
    const std::function<void()> after_import_;
    std::string bad_payload_message_ = "I could not understand what was encoded in the file!";
};

// Default objects with their labels, each as the function that adds it to the list.
using DefaultAdders = std::vector<std::pair<std::string, std::function<void()>>>;

// The items of an "add defaults" button.
MenuItems GetDefaultsMenuItems(wxWindow* window, std::function<DefaultAdders()> get_defaults,
                               std::function<void()> after_adding);

}  // namespace tarvel::client
