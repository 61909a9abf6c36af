#include "client/gui/editors/importing/EditDownloaderDisplayPanel.h"

#include <fmt/format.h>

#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/lists/BetterListCtrlPanel.h"
#include "client/gui/widgets/lists/ListLayouts.h"
#include "client/gui/widgets/questions/Questions.h"

namespace tarvel::client {

namespace {

struct Entry {
    Bytes key;
    ListRow description;  // the cells before the last
    std::string question;
    bool shown;
};

}  // namespace

// One page of the panel. Editing an entry asks its question.
class EditDownloaderDisplayPanel::KeyList : public BetterListCtrlPanel {
public:
    KeyList(wxWindow* parent, const ListLayout& layout, const std::vector<Entry>& entries, std::string question_title)
        : BetterListCtrlPanel(parent), question_title_(std::move(question_title)) {
        list_ = MakeList<Entry, &Entry::key>(layout, [](const Entry& entry) {
            ListRow row = entry.description;
            row.emplace_back(entry.shown ? "yes" : "no", entry.shown);
            return row;
        });
        list_->AddDatas(entries);
        list_->Sort(1);
        AddEditButton([this] { list_->EditSelected([this](const Entry& entry) { return Edit(entry); }); });
    }

    std::set<Bytes> GetShownKeys() const {
        std::set<Bytes> keys;
        for (const Entry& entry : list_->GetData()) {
            if (entry.shown) keys.insert(entry.key);
        }
        return keys;
    }

private:
    std::optional<Entry> Edit(Entry entry) {
        const int answer = GetYesNo(this, entry.question, {.title = question_title_});
        if (answer == wxID_CANCEL) return std::nullopt;
        entry.shown = answer == wxID_YES;
        return entry;
    }

    const std::string question_title_;
    BetterListCtrl<Entry, &Entry::key>* list_;
};

EditDownloaderDisplayPanel::EditDownloaderDisplayPanel(wxWindow* parent, const std::vector<GUGPtr>& gugs,
                                                       const std::vector<URLClassPtr>& url_classes,
                                                       const DownloaderDisplay& display)
    : EditPanel(parent) {
    std::vector<Entry> gug_entries;
    for (const GUGPtr& gug : gugs) {
        gug_entries.push_back({gug->gug_key,
                               {gug->GetName()},
                               fmt::format("Show \"{}\" in the main selector list?", gug->GetName()),
                               display.gug_keys.contains(gug->gug_key)});
    }
    std::vector<Entry> class_entries;
    for (const URLClassPtr& url_class : url_classes) {
        class_entries.push_back({url_class->url_class_key,
                                 ListRow{ListCell(url_class->GetName()),
                                         ListCell(std::string(url_type_string_lookup[url_class->url_type]))},
                                 fmt::format("Show {} in the media viewer?", url_class->GetName()),
                                 display.url_class_keys.contains(url_class->url_class_key)});
    }

    auto* notebook = new BetterNotebook(this);
    gugs_ = notebook->AppendPage(
        new KeyList(notebook, list_layout::gug_keys_to_display, gug_entries, "Show in the first list?"),
        "downloaders selector", true);
    url_classes_ = notebook->AppendPage(
        new KeyList(notebook, list_layout::url_class_keys_to_display, class_entries, "Show in the media viewer?"),
        "media viewer urls");
    SetSizer(Column({Grow(notebook)}));
}

DownloaderDisplay EditDownloaderDisplayPanel::GetValue() {
    return {gugs_->GetShownKeys(), url_classes_->GetShownKeys()};
}

std::string EditDownloaderDisplayPanel::DescribeValue() {
    return DescribeData(std::pair(gugs_->GetShownKeys(), url_classes_->GetShownKeys()));
}

}  // namespace tarvel::client
