#include "client/gui/manage/files/EditLocalImportFilenameTaggingPanel.h"

#include <numeric>
#include <ranges>
#include <set>

#include <fmt/format.h>

#include "client/core/options/LegacyOptions.h"
#include "client/core/services/ServicesManager.h"
#include "client/downloader/seeds/ImportContext.h"
#include "client/gui/manage/files/FilenameTaggingOptionsPanel.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/lists/ListLayouts.h"
#include "client/gui/widgets/questions/Questions.h"
#include "client/gui/widgets/windows/WindowTasks.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Text.h"
#include "foundation/runtime/threads/ThreadShutdown.h"

namespace tarvel::client {

namespace {

using SharedPaths = std::shared_ptr<const std::vector<std::filesystem::path>>;

constexpr double REFRESH_DELAY = 0.5;  // seconds
constexpr size_t ROWS_PER_UPDATE = 2000;
constexpr size_t MAX_SHOWN_ERRORS = 10;

std::vector<size_t> GetIndices(size_t first, size_t end) {
    std::vector<size_t> indices(end - first);
    std::iota(indices.begin(), indices.end(), first);
    return indices;
}

std::string GetTagsText(const FileListTagger& tagger, size_t index, const std::filesystem::path& path) {
    try {
        return ToPreview(tagger.GetTags(index, path, GetImportContext().tag_rules));
    } catch (const ShutdownException&) {
        throw;
    } catch (const std::exception& error) {
        return fmt::format("could not parse: {}", error.what());
    }
}

}  // namespace

struct EditLocalImportFilenameTaggingPanel::Outcome {
    Value paths_to_tags;
    std::set<std::string> errors;  // one for each text file that cannot be read

    void Add(const FileListTagger& tagger, const std::vector<std::filesystem::path>& paths) {
        FileListTagger without_text_files = tagger;
        without_text_files.options.load_from_neighbouring_txt_files = false;
        const TagRules& rules = GetImportContext().tag_rules;
        for (size_t index = 0; index < paths.size(); ++index) {
            CheckIfThreadShuttingDown();
            const std::filesystem::path& path = paths[index];
            std::set<std::string> tags;
            try {
                tags = tagger.GetTags(index, path, rules);
            } catch (const std::exception& error) {
                tags = without_text_files.GetTags(index, path, rules);
                errors.insert(error.what());
            }
            if (!tags.empty()) paths_to_tags[path][tagger.service_key] = std::move(tags);
        }
    }
};

// The files and the editor of one tag service. The rows' tags are worked out by a worker, some rows at a time.
class EditLocalImportFilenameTaggingPanel::ServicePage : public wxPanel {
public:
    ServicePage(wxWindow* parent, GUIContext& context, const ServiceKey& service_key, SharedPaths paths)
        : wxPanel(parent), paths_(std::move(paths)), tags_texts_(paths_->size()) {
        ListLayout layout = list_layout::paths_to_tags;
        layout.rows = 6;  // the editor must fit below it on a small display
        list_ = new BetterListCtrl<size_t>(this, layout, [this](size_t index) {
            const auto number = static_cast<int64_t>(index) + 1;
            return ListRow{{ToHumanInt(number), number}, (*paths_)[index].string(), tags_texts_[index]};
        });
        list_->AddDatas(GetIndices(0, paths_->size()));
        editor_ = new FilenameTaggingOptionsPanel(this, context, service_key, [this] { ScheduleRefresh(); }, {}, true);
        list_->OnSelectionChanged([this] { PassOnSelection(); });
        SetSizer(Column({Grow(list_), editor_}));
    }

    wxWindow* GetTagInput() const { return editor_->GetTagInput(); }

    FileListTagger GetTagger() const { return editor_->GetTagger(); }

private:
    void PassOnSelection() {
        std::vector<size_t> selection = list_->GetSelected();
        if (selection == selection_) return;
        selection_ = std::move(selection);
        std::vector<std::filesystem::path> paths;
        for (size_t index : selection_) paths.push_back((*paths_)[index]);
        editor_->SetSelectedPaths(std::move(paths));
    }

    void ScheduleRefresh() {
        tasks_.CancelAll();
        tasks_.CallLater(REFRESH_DELAY, "refresh filename tags",
                         [this] { RefreshRows(std::make_shared<const FileListTagger>(editor_->GetTagger()), 0); });
    }

    void RefreshRows(const std::shared_ptr<const FileListTagger>& tagger, size_t first) {
        const size_t end = std::min(first + ROWS_PER_UPDATE, paths_->size());
        tasks_.Run(
            "parse filename tags",
            [tagger, paths = paths_, first, end] {
                std::vector<std::string> texts;
                for (size_t index = first; index < end; ++index) {
                    CheckIfThreadShuttingDown();
                    texts.push_back(GetTagsText(*tagger, index, (*paths)[index]));
                }
                return texts;
            },
            [this, tagger, first, end](std::vector<std::string> texts) {
                std::ranges::move(texts, tags_texts_.begin() + static_cast<std::ptrdiff_t>(first));
                list_->UpdateDatas(GetIndices(first, end));
                if (end < paths_->size()) RefreshRows(tagger, end);
            });
    }

    const SharedPaths paths_;
    std::vector<std::string> tags_texts_;  // by index
    std::vector<size_t> selection_;
    BetterListCtrl<size_t>* list_;
    FilenameTaggingOptionsPanel* editor_;
    WindowTasks tasks_{this};
};

EditLocalImportFilenameTaggingPanel::EditLocalImportFilenameTaggingPanel(wxWindow* parent, GUIContext& context,
                                                                         std::vector<std::filesystem::path> paths)
    : EditPanel(parent), paths_(std::make_shared<const std::vector<std::filesystem::path>>(std::move(paths))) {
    const ServiceKey default_service_key = context.legacy_options().Load()->default_tag_repository;
    auto* notebook = new BetterNotebook(this);
    for (const KnownService& service :
         context.services().GetKnownServices({TAG_SERVICES.begin(), TAG_SERVICES.end()})) {
        pages_.push_back(notebook->AppendPage(new ServicePage(notebook, context, service.key, paths_), service.name,
                                              service.key == default_service_key));
    }
    SetSizer(Column({Grow(notebook)}));
    SetFocusLater(pages_.at(notebook->GetSelection())->GetTagInput());
}

EditLocalImportFilenameTaggingPanel::Value EditLocalImportFilenameTaggingPanel::GetValue() {
    if (value_) return *std::exchange(value_, std::nullopt);
    if (!is_working_) {
        std::vector<FileListTagger> taggers;
        for (const ServicePage* page : pages_) taggers.push_back(page->GetTagger());
        is_working_ = true;
        tasks_.Run(
            "tag files by their names",
            [taggers = std::move(taggers), paths = paths_] {
                Outcome outcome;
                for (const FileListTagger& tagger : taggers) outcome.Add(tagger, *paths);
                return outcome;
            },
            [this](Outcome outcome) {
                if (!outcome.errors.empty() && !ConfirmMissingTags(outcome.errors)) return;
                value_ = std::move(outcome.paths_to_tags);
                OKParent();
            },
            {.disable = {this}, .finally = [this] { is_working_ = false; }});
    }
    throw VetoException("");  // keeps the dialog open without a message
}

std::string EditLocalImportFilenameTaggingPanel::DescribeValue() {
    std::string text;
    for (const ServicePage* page : pages_) {
        const FileListTagger tagger = page->GetTagger();
        text += tagger.options.DumpToString();
        for (const auto& [path, tags] : tagger.single_tags) text += path.string() + DumpJson(ToJson(tags));
        text += DumpJson(ToJsonList(tagger.numbering.tag_namespace, tagger.numbering.base, tagger.numbering.step));
    }
    return text;
}

bool EditLocalImportFilenameTaggingPanel::ConfirmMissingTags(const std::set<std::string>& errors) {
    return Confirm(
        this,
        fmt::format(
            "These .txt files could not be read:\n\n{}{}\n\nImport their files without these tags? The .txt files "
            "stay where they are.",
            JoinTexts(errors | std::views::take(MAX_SHOWN_ERRORS), "\n"),
            errors.size() > MAX_SHOWN_ERRORS ? fmt::format("\n… {} in all", ToHumanInt(std::ssize(errors))) : ""));
}

}  // namespace tarvel::client
