#include "client/gui/widgets/questions/PngExportPanels.h"

#include <set>

#include <fmt/format.h>

#include "client/core/options/ClientOptions.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/questions/DesktopCardPainter.h"
#include "client/gui/widgets/questions/Questions.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Text.h"
#include "foundation/runtime/system/Paths.h"

namespace tarvel::client {

namespace {

constexpr std::string_view EXTENSION = ".png";
constexpr double DONE_SECONDS = 2;
constexpr size_t MAX_STEM_BYTES = 200;  // file systems allow 255 for the whole name

std::filesystem::path GetLastFolder() {
    return GUIContext::Current().options().GetNoneableString("last_png_export_dir").value_or("");
}

void SetLastFolder(const std::filesystem::path& folder) {
    GUIContext::Current().options().SetNoneableString("last_png_export_dir", folder.string());
}

SpinCtrl* MakeWidthSpin(wxWindow* parent) {
    return new SpinCtrl(parent, 100, 4096, 512);
}

// The button names what is missing, and is enabled when nothing is.
void ShowWhatIsMissing(BetterButton* button, const std::vector<std::string>& missing) {
    button->SetText(missing.empty() ? "export" : JoinTexts(missing, " and "));
    button->Enable(missing.empty());
}

std::optional<std::string> FindName(const Payload& payload) {
    const auto* object = std::get_if<std::shared_ptr<const SerialisableBase>>(&payload);
    const auto* named = object ? dynamic_cast<const SerialisableBaseNamed*>(object->get()) : nullptr;
    return named ? std::optional(named->GetName()) : std::nullopt;
}

bool MayReplace(wxWindow* parent, std::vector<std::filesystem::path> paths) {
    std::erase_if(paths, [](const std::filesystem::path& path) { return !std::filesystem::exists(path); });
    if (paths.empty()) return true;
    const std::string first = paths.front().string();
    return Confirm(parent,
                   paths.size() == 1 ? fmt::format("\"{}\" already exists. Replace it?", first)
                                     : fmt::format("{} of these files already exist, such as \"{}\". Replace them?",
                                                   ToHumanInt(std::ssize(paths)), first),
                   {.focus_no = true});
}

}  // namespace

std::vector<std::string> GetPngFilenames(const std::vector<std::string>& object_names) {
    std::vector<std::string> filenames;
    std::set<std::string> taken;
    for (const std::string& name : object_names) {
        std::string stem = SanitizeFilename(name);
        if (stem.ends_with(EXTENSION)) stem.resize(stem.size() - EXTENSION.size());
        for (size_t count = MAX_STEM_BYTES; stem.size() > MAX_STEM_BYTES; --count)
            stem.resize(CutToCodePoints(stem, count).size());

        std::string filename = fmt::format("{}{}", stem, EXTENSION);
        for (int number = 1; !taken.insert(ToLower(filename)).second; ++number)
            filename = fmt::format("{} ({}){}", stem, number, EXTENSION);
        filenames.push_back(std::move(filename));
    }
    return filenames;
}

PngExportPanel::PngExportPanel(wxWindow* parent, const Payload& payload, const PngExportTexts& texts)
    : ReviewPanel(parent) {
    std::string payload_description;
    std::tie(payload_description, payload_bytes_) = GetPayloadDescriptionAndBytes(payload);
    if (texts.payload_description)
        payload_description = GetPayloadDescription(*texts.payload_description, payload_bytes_);
    const std::string title = texts.title.value_or(FindName(payload).value_or(payload_description));

    std::filesystem::path path = GetLastFolder();
    if (!path.empty()) path /= GetPngFilenames({title}).front();

    path_ = new PathCtrl(this, PathRequest::Kind::SAVE_FILE, path, "PNG (*.png)|*.png");
    SetMinSizeInCharacters(path_, 64);
    path_->OnChange([this] { UpdateButton(); });
    title_ = new TextCtrl(this, title);
    title_->OnChange([this] { UpdateButton(); });
    payload_description_ = new TextCtrl(this, payload_description);
    payload_description_->Disable();
    description_ = new TextCtrl(this, texts.description);
    width_ = MakeWidthSpin(this);
    export_ = new BetterButton(this, "export", [this] { Export(); });

    SetSizer(Column({WrapInGrid(this, {
                                          {"export path: ", path_},
                                          {"title: ", title_},
                                          {"payload description: ", payload_description_},
                                          {"your description (optional): ", description_},
                                          {"png width: ", width_},
                                          {"", export_},
                                      })}));
    UpdateButton();
}

void PngExportPanel::UpdateButton() {
    std::vector<std::string> missing;
    if (path_->GetValue().empty()) missing.emplace_back("select a path");
    if (title_->IsEmpty()) missing.emplace_back("set a title");
    ShowWhatIsMissing(export_, missing);
}

void PngExportPanel::Export() {
    std::filesystem::path path = path_->GetValue();
    SetLastFolder(path.parent_path());
    if (!path.string().ends_with(EXTENSION)) path += EXTENSION;
    if (!MayReplace(this, {path})) return;

    DumpToPng(width_->GetValue(), payload_bytes_, title_->GetText(), payload_description_->GetText(),
              description_->GetText(), path, DesktopCardPainter());

    export_->SetText("done!");
    tasks_.CallLater(DONE_SECONDS, "reset the export button", [this] { UpdateButton(); });
}

PngsExportPanel::PngsExportPanel(wxWindow* parent, Objects objects)
    : ReviewPanel(parent), objects_(std::move(objects)) {
    folder_ = new PathCtrl(this, PathRequest::Kind::FOLDER, GetLastFolder());
    SetMinSizeInCharacters(folder_, 52);
    folder_->OnChange([this] { UpdateButton(); });
    width_ = MakeWidthSpin(this);
    export_ = new BetterButton(this, "export", [this] { Export(); });

    SetSizer(Column({WrapInGrid(this, {{"export path: ", folder_}, {"png width: ", width_}, {"", export_}})}));
    UpdateButton();
}

void PngsExportPanel::UpdateButton() {
    std::vector<std::string> missing;
    if (folder_->GetValue().empty()) missing.emplace_back("select a path");
    ShowWhatIsMissing(export_, missing);
}

void PngsExportPanel::Export() {
    const std::filesystem::path folder = folder_->GetValue();
    SetLastFolder(folder);

    std::vector<std::string> names;
    for (const auto& object : objects_) names.push_back(object->GetName());
    std::vector<std::filesystem::path> paths;
    for (const std::string& filename : GetPngFilenames(names)) paths.push_back(folder / filename);
    if (!MayReplace(this, paths)) return;
    for (size_t i = 0; i < objects_.size(); ++i) {
        const auto [description, bytes] = GetPayloadDescriptionAndBytes(objects_[i]);
        DumpToPng(width_->GetValue(), bytes, names[i], description, "", paths[i], DesktopCardPainter());
    }

    export_->SetText("done!");
    tasks_.CallLater(DONE_SECONDS, "reset the export button", [this] { UpdateButton(); });
}

}  // namespace tarvel::client
