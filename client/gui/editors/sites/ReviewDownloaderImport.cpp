#include "client/gui/editors/sites/ReviewDownloaderImport.h"

#include <fmt/format.h>
#include <wx/bmpbuttn.h>

#include "client/core/options/ClientOptions.h"
#include "client/gui/editors/parsers/EditorHelpers.h"
#include "client/gui/editors/sites/DownloaderImport.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/questions/EditChooseMultiple.h"
#include "client/gui/widgets/questions/Questions.h"
#include "client/gui/widgets/toolkit/SpokenNames.h"
#include "client/gui/widgets/windows/FileDropTarget.h"

namespace tarvel::client {

namespace {

constexpr StaticBitmap DROP_PICTURE{"import_downloaders.png"};
constexpr size_t MAX_METADATA_PREVIEWS = 8;

std::optional<DownloaderObjects> SelectObjects(wxWindow* parent, const DownloaderObjects& objects) {
    std::vector<CheckChoice<DownloaderObject>> choices;
    const auto offer = [&](const char* kind, const auto& list) {
        for (const auto& object : list)
            choices.push_back({fmt::format("{}: {}", kind, GetDownloaderObjectName(*object)), object, true});
    };
    offer("GUG", objects.gugs);
    offer("URL Class", objects.url_classes);
    offer("Parser", objects.parsers);
    offer("Login Script", objects.login_scripts);
    offer("Domain Metadata", objects.domain_metadatas);

    const auto chosen = ChooseMultiple(parent, "select objects to add", std::move(choices));
    if (!chosen || chosen->empty()) return std::nullopt;
    DownloaderObjects selected;
    for (const DownloaderObject& object : *chosen) selected.Add(object);
    return selected;
}

std::vector<std::string> GetMetadataPreviews(const std::vector<DomainMetadataPackagePtr>& packages) {
    if (packages.empty()) return {};
    std::vector<std::string> messages = {
        "Before the final import confirmation, I will now show the domain metadata in detail. Give it a cursory look "
        "just to check it seems good. If not, click no on the final dialog!"};
    if (packages.size() > MAX_METADATA_PREVIEWS) {
        messages.front() += fmt::format(
            "\n\nThere are more than {0} domain metadata objects. So I do not give you dozens of preview windows, I "
            "will only show you these first {0}.",
            MAX_METADATA_PREVIEWS);
    }
    for (size_t i = 0; i < std::min(packages.size(), MAX_METADATA_PREVIEWS); ++i)
        messages.push_back(packages[i]->GetDetailedSafeSummary());
    return messages;
}

}  // namespace

ReviewDownloaderImport::ReviewDownloaderImport(wxWindow* parent, GUIContext& context)
    : ReviewPanel(parent), context_(context) {
    auto* label = new BetterStaticText(
        this, "Drop downloader-encoded png files onto the picture below,\nor click it to choose them.",
        wxALIGN_CENTRE_HORIZONTAL);

    auto* picture =
        new wxBitmapButton(this, wxID_ANY, DROP_PICTURE.Get(), wxDefaultPosition, wxDefaultSize, wxBORDER_NONE);
    picture->SetCursor(wxCursor(wxCURSOR_HAND));
    SetSpokenName(picture, "choose pngs");
    picture->Bind(wxEVT_BUTTON, [this](wxCommandEvent&) {
        const auto paths = ChooseFiles(this, "Select the pngs to add.");
        if (!paths.empty()) ImportPaths(paths);
    });
    for (wxWindow* target : std::initializer_list<wxWindow*>{this, picture})
        target->SetDropTarget(
            new FileDropTarget(this, {.filenames = [this](const auto& paths) { ImportPaths(paths); }}));

    select_from_list_ = new CheckBox(this, "select objects from list", context.options().GetBoolean("advanced_mode"));

    SetSizer(Column({
        HelpPageRow(this, "easy downloader import", "easily importing downloaders", "adding_new_downloaders.html"),
        {label, FLAGS_CENTER},
        Gap(),
        {picture, FLAGS_CENTER},
        Gap(),
        {select_from_list_, FLAGS_CENTER},
    }));
}

void ReviewDownloaderImport::ImportPaths(const std::vector<std::filesystem::path>& paths) {
    tasks_.Run(
        "read downloaders",
        [paths, &engine = context_.network_engine()] { return PrepareDownloaderImport(paths, engine); },
        [this](DownloaderImport import) { ConfirmAndCommit(std::move(import)); });
}

bool ReviewDownloaderImport::ShowMessages(const std::vector<std::string>& messages) {
    const auto alive = tasks_.token();
    for (const std::string& message : messages) {
        ShowMessageBox(this, message);
        if (alive.expired()) return false;
    }
    return true;
}

void ReviewDownloaderImport::ConfirmAndCommit(DownloaderImport import) {
    DownloaderObjects& objects = import.new_objects;
    if (!ShowMessages(import.messages) || objects.GetAll().empty()) return;

    if (select_from_list_->GetValue()) {
        auto selected = SelectObjects(this, objects);
        if (!selected) return;
        objects = std::move(*selected);
    }
    objects.SortByName();
    if (!ShowMessages(GetMetadataPreviews(objects.domain_metadatas))) return;

    const std::string question =
        fmt::format("The client is about to add and link these objects:\n\n{}\n\nDoes that sound good?",
                    SummariseDownloaderObjects(objects.GetAll()));
    if (!Confirm(this, question)) return;
    tasks_.Run(
        "add downloaders",
        [import = std::move(import), &engine = context_.network_engine()] {
            return CommitDownloaderImport(import, engine);
        },
        [this](const std::string& message) { ShowMessageBox(this, message); });
}

}  // namespace tarvel::client
