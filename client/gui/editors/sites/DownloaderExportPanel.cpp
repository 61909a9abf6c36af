#include "client/gui/editors/sites/DownloaderExportPanel.h"

#include <fmt/format.h>

#include "client/downloader/network/NetworkEngine.h"
#include "client/downloader/network/NetworkLoginManager.h"
#include "client/gui/editors/parsers/EditorHelpers.h"
#include "client/gui/editors/sites/DownloaderExport.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/lists/BetterListCtrlPanel.h"
#include "client/gui/widgets/questions/EditChooseMultiple.h"
#include "client/gui/widgets/questions/PngExportPanels.h"
#include "client/gui/widgets/questions/Questions.h"
#include "foundation/base/serialisation/SerialisableList.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

PngExportTexts MakePngTexts(const std::vector<DownloaderObject>& objects) {
    std::set<std::string> gug_names;
    for (const DownloaderObject& object : objects) {
        if (const auto* gug = dynamic_cast<const GUGBase*>(object.get())) gug_names.insert(gug->GetName());
    }
    if (gug_names.empty()) return {"easy-import downloader png", "some download components"};
    return {fmt::format("easy-import downloader png - {} downloaders", ToHumanInt(std::ssize(gug_names))),
            JoinTexts(gug_names, ", ")};
}

}  // namespace

template <class Pointer>
std::vector<Pointer> DownloaderExportPanel::Choose(const char* title, const std::vector<Pointer>& candidates) {
    std::vector<CheckChoice<Pointer>> choices;
    for (const Pointer& candidate : candidates) {
        if (!list_->HasData(candidate)) choices.push_back({candidate->GetName(), candidate});
    }
    auto chosen = ChooseMultiple(this, title, std::move(choices));
    if (!chosen) throw VetoException("");
    return std::move(*chosen);
}

DownloaderExportPanel::DownloaderExportPanel(wxWindow* parent, NetworkEngine& engine)
    : ReviewPanel(parent), engine_(engine) {
    auto* panel = new BetterListCtrlPanel(this);
    list_ = panel->MakeList<DownloaderObject>(list_layout::downloader_export, [](const DownloaderObject& object) {
        return ListRow{GetDownloaderObjectName(*object), GetSerialisableTypeName(object->GetSerialisableType())};
    });
    list_->UseSimpleDelete();
    list_->Sort(1);

    const NetworkDomainManager& domains = engine.domain_manager();
    panel->AddButton("add gug", [this] { AddGUGs(); });
    panel->AddButton("add url class", [this, &domains] {
        Add(WithAPIClassesAndParsers(Choose("select url classes", domains.GetURLClasses()), domains));
    });
    panel->AddButton("add parser",
                     [this, &domains] { Add({.parsers = Choose("select parsers", domains.GetParsers())}); });
    panel->AddButton("add login script", [this] {
        Add({.login_scripts = Choose("select login scripts", engine_.login_manager().GetLoginScripts())});
    });
    panel->AddButton("add headers/bandwidth rules", [this] {
        const auto domain = EnterText(this, "Enter domain:");
        if (domain && !AddDomainMetadata({std::string(Trim(*domain))}))
            ShowMessageBox(this, "No headers/bandwidth rules found!");
    });
    panel->AddDeleteButton();
    panel->AddSeparator();
    panel->AddButton("export to png", [this] { Export(); }, [this] { return list_->GetCount() > 0; });

    SetSizer(Column(
        {HelpPageRow(this, "downloader sharing", "sharing downloaders", "downloader_sharing.html"), Grow(panel)}));
}

void DownloaderExportPanel::Add(const DownloaderObjects& objects) {
    list_->AddDatas(objects.GetAll());
    list_->Sort();
}

void DownloaderExportPanel::AddGUGs() {
    const NetworkDomainManager& domains = engine_.domain_manager();
    std::vector<GUGPtr> functional = domains.GetGUGs();
    std::erase_if(functional, [&](const GUGPtr& gug) { return !gug->IsFunctional(domains); });
    const std::vector<GUGPtr> gugs = WithNestedMembers(Choose("select gugs", functional), domains);

    DownloaderObjects objects = WithAPIClassesAndParsers(FindURLClassesOfGUGs(gugs, domains), domains);
    objects.gugs = gugs;
    Add(objects);
    AddDomainMetadata(GetExampleDomains(gugs, domains));
}

bool DownloaderExportPanel::AddDomainMetadata(const std::set<std::string>& domains) {
    std::set<std::string> covered;
    for (const DownloaderObject& object : list_->GetData()) {
        if (const auto* package = dynamic_cast<const DomainMetadataPackage*>(object.get()))
            covered.insert(package->GetDomain());
    }

    const auto alive = GetWindowToken(this);
    bool has_secrets = false;
    const auto may_share_secret = [&](const std::string& domain, const std::string& header_name) {
        has_secrets = true;
        const std::string question = fmt::format(
            "The header \"{}\" for {} may hold your password or a key. Whoever gets this downloader could use it.",
            header_name, domain);
        // The first button is the one that Enter presses.
        return !alive.expired() &&
               GetYesNo(this, question,
                        {.title = "share this header?", .yes_label = "leave it out", .no_label = "share it"}) ==
                   wxID_NO;
    };
    const auto found = FindShareableMetadata(domains, covered, engine_.domain_manager(), engine_.bandwidth_manager(),
                                             may_share_secret);
    for (const DomainMetadataPackagePtr& package : found) {
        if (alive.expired()) break;
        Add({.domain_metadatas = {package}});
        ShowMessageBox(this, package->GetDetailedSafeSummary());
    }
    return has_secrets || !found.empty();
}

void DownloaderExportPanel::Export() {
    const std::vector<DownloaderObject> objects = list_->GetData();
    const std::string question = fmt::format(
        "The end-user will see this sort of summary:\n\n{}\n\n"
        "Does that look good? (Ideally, every object should have correct and sane domains listed here)",
        SummariseDownloaderObjects(objects));
    if (!Confirm(this, question)) return;

    auto list = std::make_shared<SerialisableList>();
    for (const DownloaderObject& object : objects) list->Add(object->Duplicate());
    ReviewInDialog<PngExportPanel>(this, "export to png", DownloaderObject(list), MakePngTexts(objects));
}

}  // namespace tarvel::client
