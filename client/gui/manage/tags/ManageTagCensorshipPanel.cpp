#include "client/gui/manage/tags/ManageTagCensorshipPanel.h"

#include "client/core/services/ServicesManager.h"
#include "client/gui/manage/tags/ServiceNotebook.h"
#include "client/gui/manage/tags/TagServices.h"
#include "client/gui/widgets/controls/Choices.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/tags/ListBoxTagsCensorship.h"
#include "client/gui/widgets/tags/TagFilterRules.h"
#include "client/gui/widgets/windows/UnenteredText.h"
#include "foundation/base/text/Text.h"
#include "foundation/runtime/database/TarvelDB.h"

namespace tarvel::client {

class ManageTagCensorshipPanel::Page : public ServicePage {
public:
    Page(wxWindow* parent, GUIContext& context, KnownService service, const std::string& initial_value)
        : ServicePage(parent, std::move(service)) {
        blacklist_ = new RadioBox<bool>(this, "type", {{"blacklist", true}, {"whitelist", false}});
        slices_ = new ListBoxTagsCensorship(this, context);
        input_ = new TextCtrl(this, initial_value, wxTE_PROCESS_ENTER);
        input_->OnEnter([this] { EnterInput(); });
        MarkAsEntryBox(input_);
        SetSizer(Column({blacklist_, Grow(slices_), input_}));
    }

    void SetTagBoxFocus() override { input_->SetFocus(); }

    void SetInfo(const TagCensorshipRule& rule) {
        blacklist_->SetSelection(rule.blacklist ? 0 : 1);
        slices_->SetTags(rule.tags);
    }
    TagCensorshipRule GetInfo() const {
        const std::vector<std::string> slices = slices_->GetTags();
        return {service_.key, blacklist_->GetSelectedClientData(), {slices.begin(), slices.end()}};
    }
    bool HasInfo() const { return slices_->HasValues(); }

private:
    void EnterInput() {
        std::vector<std::string> texts = DeserialiseNewlinedTexts(input_->GetText());
        if (texts.empty()) texts.emplace_back();
        TagFilterRules::Slices slices;
        for (const std::string& text : texts) {
            if (auto slice = CleanTagSlice(text)) slices.insert(std::move(*slice));
        }
        slices_->EnterTags(slices);
        input_->SetText("");
    }

    RadioBox<bool>* blacklist_;
    ListBoxTagsCensorship* slices_;
    TextCtrl* input_;
};

ManageTagCensorshipPanel::ManageTagCensorshipPanel(wxWindow* parent, GUIContext& context,
                                                   const std::string& initial_value)
    : ManagePanel(parent), context_(context) {
    const int width = ConvertTextToPixelWidth(this, 100);
    auto* introduction = WrappedText(
        this,
        "Here you can set which tags or classes of tags you do not want to see. Input something like 'series:' to "
        "censor an entire namespace, or ':' for all namespaced tags, and the empty string (just hit enter with no text "
        "added) for all unnamespaced tags. Imports will not store these tags either, and merging duplicates "
        "will not copy them. You will have to refresh your current queries to see any changes.",
        width - 50);
    auto* notebook = new ServiceNotebook(this);
    notebook->SetMinSize({width, -1});
    for (const ServicePtr& service : context.services().GetServices({COMBINED_TAG, TAG_REPOSITORY, LOCAL_TAG}, false)) {
        auto* page = new Page(notebook, context, ToKnownService(*service), initial_value);
        pages_.push_back(notebook->AddServicePage(page, COMBINED_TAG_SERVICE_KEY));
    }
    SetSizer(Column({introduction, Grow(notebook)}));

    tasks_.Run(
        "read tag censorship", [&db = context.db()] { return db.Read(action::tag_censorship, std::nullopt); },
        [this, notebook](const std::vector<TagCensorshipRule>& rules) {
            for (Page* page : pages_) {
                const auto rule = std::ranges::find(rules, page->GetService().key, &TagCensorshipRule::service_key);
                if (rule != rules.end()) page->SetInfo(*rule);
            }
            original_ = GetRules();
            loaded_ = true;
            notebook->SetSearchFocus();
        },
        {.disable = {notebook}});
}

void ManageTagCensorshipPanel::CommitChanges() {
    if (!loaded_) return;  // the write replaces all rules, and the empty pages would delete them
    for (Page* page : pages_) {
        if (page->HasInfo())
            CheckChangesCanBeSaved(context_.services(), page->GetService(), [page] { page->SetInfo({}); });
    }
    context_.db().Write(action::write_tag_censorship, GetRules());
}

ManageTagCensorshipPanel::Rules ManageTagCensorshipPanel::GetRules() const {
    Rules rules;
    for (const Page* page : pages_) {
        if (page->HasInfo()) rules.push_back(page->GetInfo());
    }
    return rules;
}

}  // namespace tarvel::client
