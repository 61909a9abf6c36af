#include "client/gui/editors/sites/EditGUGsPanel.h"

#include <fmt/format.h>

#include "client/downloader/domains/DefaultDefinitions.h"
#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/gui/editors/parsers/EditorHelpers.h"
#include "client/gui/editors/sites/EditGUGPanel.h"
#include "client/gui/editors/sites/EditNGUGPanel.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/questions/Questions.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

ListRow GetGUGRow(const GalleryURLGenerator& gug, const NetworkDomainManager& domains) {
    try {
        const std::string url = domains.NormaliseURL(gug.GetExampleURL());
        const URLClassPtr url_class = domains.GetURLClass(url);
        return {gug.GetName(), url, {url_class ? url_class->GetName() : "", url_class != nullptr}};
    } catch (const ParseException&) {
        return {gug.GetName(), "unable to parse example url", {"", false}};
    }
}

template <class Kind>
std::vector<std::shared_ptr<const Kind>> OnlyOfKind(const std::vector<GUGPtr>& gugs) {
    std::vector<std::shared_ptr<const Kind>> found;
    for (const GUGPtr& gug : gugs) {
        if (auto typed = std::dynamic_pointer_cast<const Kind>(gug)) found.push_back(std::move(typed));
    }
    return found;
}

}  // namespace

EditGUGsPanel::EditGUGsPanel(wxWindow* parent, const NetworkDomainManager& domains, const std::vector<GUGPtr>& gugs)
    : EditPanel(parent) {
    auto* notebook = new BetterNotebook(this);

    const auto edit_single = [this, &domains](const SinglePtr& gug) {
        return EditInDialog<EditGUGPanel>(this, "edit gallery url generator", domains, *gug);
    };
    gugs_ = new DefinitionList<GalleryURLGenerator>(
        notebook,
        {
            .layout = FitListToDisplay(list_layout::gugs),
            .get_row = [&domains](const SinglePtr& gug) { return GetGUGRow(*gug, domains); },
            .new_name = "new gallery url generator",
            .edit = edit_single,
            .regenerate_key = &GalleryURLGenerator::RegenerateGUGKey,
            .get_defaults = GetDefaultSingleGUGs,
            .get_other_names = [this] { return ngugs_->list().GetNames(); },
        },
        OnlyOfKind<GalleryURLGenerator>(gugs));
    gugs_->list().OnDelete([this] { DeleteGUGs(); });

    const auto edit_nested = [this](const NestedPtr& ngug) {
        return EditInDialog<EditNGUGPanel>(this, "edit nested gallery url generator", *ngug, GetSingleGUGs());
    };
    ngugs_ = new DefinitionList<NestedGalleryURLGenerator>(
        notebook,
        {
            .layout = FitListToDisplay(list_layout::ngugs),
            .get_row = [this](const NestedPtr& ngug) { return GetNestedRow(ngug); },
            .new_name = "new nested gallery url generator",
            .edit = edit_nested,
            .regenerate_key = &NestedGalleryURLGenerator::RegenerateGUGKey,
            .get_defaults = GetDefaultNGUGs,
            .get_other_names = [this] { return gugs_->list().GetNames(); },
        },
        OnlyOfKind<NestedGalleryURLGenerator>(gugs));

    // The column "missing gugs" depends on the other list.
    gugs_->Bind(EVT_LIST_CTRL, [this](wxCommandEvent& event) {
        event.Skip();
        if (ngugs_->list().UpdateDatas()) ngugs_->list().Sort();
    });

    notebook->AppendPage(gugs_, "gallery url generators", true);
    notebook->AppendPage(ngugs_, "nested gallery url generators");
    SetSizer(Column({HelpPageRow(this, "gugs", "gugs", "downloader_gugs.html"), Grow(notebook)}));
}

std::vector<GUGPtr> EditGUGsPanel::GetSingleGUGs() const {
    const std::vector<SinglePtr> gugs = gugs_->GetValue();
    return {gugs.begin(), gugs.end()};
}

ListRow EditGUGsPanel::GetNestedRow(const NestedPtr& ngug) const {
    const std::set<std::string> available = gugs_->list().GetNames();
    const std::vector<std::string> names = ngug->GetGUGNames();
    const bool missing = std::ranges::any_of(names, [&](const std::string& name) { return !available.contains(name); });
    return {ngug->GetName(), {JoinTexts(names, ", "), names.size()}, {missing ? "yes" : "", missing}};
}

void EditGUGsPanel::DeleteGUGs() {
    if (!gugs_->list().HasSelected() || !ConfirmRemoval(this, gugs_->list().GetSelected().size())) return;

    for (const SinglePtr& gug : gugs_->list().GetSelected()) {
        std::vector<std::string> users;
        for (const NestedPtr& ngug : ngugs_->GetValue()) {
            if (Contains(ngug->GetGUGKeys(), gug->gug_key)) users.push_back(ngug->GetName());
        }
        const std::string question = fmt::format(
            "The GUG \"{}\" is in the NGUGs:\n\n{}\n\n"
            "Deleting this GUG will ultimately remove it from those NGUGs--are you sure that is ok?",
            gug->GetName(), JoinSorted(users, "\n"));
        if (!users.empty() && !Confirm(this, question)) return;
        gugs_->list().DeleteDatas({gug});
    }
}

std::vector<GUGPtr> EditGUGsPanel::GetValue() {
    const std::vector<GUGPtr> singles = GetSingleGUGs();
    std::vector<GUGPtr> all = singles;
    for (const NestedPtr& ngug : ngugs_->GetValue()) {
        auto repaired = std::make_shared<NestedGalleryURLGenerator>(*ngug);
        repaired->RepairGUGs(singles);
        all.push_back(std::move(repaired));
    }
    return all;
}

}  // namespace tarvel::client
