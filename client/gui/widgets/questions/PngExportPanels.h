#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "client/core/stored/PNGObjects.h"
#include "client/gui/widgets/windows/Panels.h"
#include "client/gui/widgets/windows/WindowTasks.h"

//     ReviewInDialog<PngExportPanel>(this, "export to png", object);

namespace tarvel::client {

class BetterButton;
class PathCtrl;
class SpinCtrl;
class TextCtrl;

struct PngExportTexts {
    std::optional<std::string> title = {};  // none: the object's name, or else the payload description
    std::string description = {};
    std::optional<std::string> payload_description = {};  // none: the payload's type. Its size is appended.
};

// Writes one object, string or run of bytes as a PNG file.
class PngExportPanel : public ReviewPanel {
public:
    PngExportPanel(wxWindow* parent, const Payload& payload, const PngExportTexts& texts = {});

private:
    void UpdateButton();
    void Export();

    Bytes payload_bytes_;
    PathCtrl* path_;
    TextCtrl* title_;
    TextCtrl* payload_description_;
    TextCtrl* description_;
    SpinCtrl* width_;
    BetterButton* export_;
    WindowTasks tasks_{this};
};

// Writes each object to a PNG file of its own, named after it.
class PngsExportPanel : public ReviewPanel {
public:
    using Objects = std::vector<std::shared_ptr<const SerialisableBaseNamed>>;

    PngsExportPanel(wxWindow* parent, Objects objects);

private:
    void UpdateButton();
    void Export();

    const Objects objects_;
    PathCtrl* folder_;
    SpinCtrl* width_;
    BetterButton* export_;
    WindowTasks tasks_{this};
};

// A safe file name for each object name. Names that would be equal, also on a disk that ignores case, are numbered.
std::vector<std::string> GetPngFilenames(const std::vector<std::string>& object_names);

}  // namespace tarvel::client
