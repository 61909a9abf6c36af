#include "client/gui/editors/sites/EditURLClassLinksPanel.h"

#include <fmt/format.h>

#include "client/downloader/parsing/PageParser.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/lists/BetterListCtrlPanel.h"
#include "client/gui/widgets/questions/Questions.h"

namespace tarvel::client {

EditURLClassLinksPanel::EditURLClassLinksPanel(wxWindow* parent, std::vector<URLClassPtr> url_classes,
                                               std::vector<PageParserPtr> parsers,
                                               const URLClassKeysToParserKeys& links)
    : EditPanel(parent), url_classes_(std::move(url_classes)), parsers_(std::move(parsers)) {
    using APIPair = std::pair<URLClassPtr, URLClassPtr>;
    const std::vector<APIPair> api_pairs = ConvertURLClassesIntoAPIPairs(url_classes_);

    auto* notebook = new BetterNotebook(this);
    notebook->AppendPage(MakeLinksPage(notebook), "parser links", true);

    auto* api_page = new BetterListCtrlPanel(notebook);
    auto* api_list = api_page->MakeList<APIPair, &APIPair::first>(
        list_layout::url_class_api_pairs,
        [](const APIPair& pair) { return ListRow{pair.first->GetName(), pair.second->GetName()}; });
    api_list->SetData(api_pairs);
    notebook->AppendPage(api_page, "api link review");

    std::vector<Link> rows;
    for (const URLClassPtr& url_class : url_classes_) {
        if (url_class->IsParsable() && !api_list->HasData({url_class, nullptr}))
            rows.push_back({url_class, FindParser(links, *url_class)});
    }
    links_->AddDatas(rows);
    links_->Sort(1);

    SetSizer(Column({Grow(notebook)}));
}

wxWindow* EditURLClassLinksPanel::MakeLinksPage(wxWindow* parent) {
    auto* page = new BetterListCtrlPanel(parent);
    links_ = page->MakeList<Link, &Link::url_class>(list_layout::url_class_keys_to_parser_keys, [](const Link& link) {
        return ListRow{link.url_class->GetName(), url_type_string_lookup[link.url_class->url_type],
                       link.parser ? link.parser->GetName() : ""};
    });

    const auto has_parser = [](const Link& link) { return link.parser != nullptr; };
    page->AddEditButton([this] { Edit(); });
    page->AddButton(
        "clear", [this] { Clear(); }, [=, this] { return std::ranges::any_of(links_->GetSelected(), has_parser); });
    page->AddButton(
        "try to fill in gaps based on example urls", [this] { FillGaps(); },
        [=, this] { return !std::ranges::all_of(links_->GetData(), has_parser); });
    return page;
}

PageParserPtr EditURLClassLinksPanel::FindParser(const URLClassKeysToParserKeys& links,
                                                 const URLClass& url_class) const {
    const auto link = links.find(url_class.url_class_key);
    if (link == links.end() || !link->second) return nullptr;
    const auto parser = std::ranges::find(parsers_, *link->second, &PageParser::GetParserKey);
    return parser == parsers_.end() ? nullptr : *parser;
}

void EditURLClassLinksPanel::Edit() {
    if (parsers_.empty()) {
        return ShowMessageBox(this,
                              "Unfortunately, you do not have any parsers, so none can be linked to your url classes. "
                              "Please create some!");
    }
    LabelledValues<PageParserPtr> choices;
    for (const PageParserPtr& parser : parsers_) choices.emplace_back(parser->GetName(), parser);

    links_->EditSelected([&](const Link& link) -> std::optional<Link> {
        const auto present = std::ranges::find(parsers_, link.parser) - parsers_.begin();
        const auto parser = SelectFromList(this, fmt::format("select parser for {}", link.url_class->GetName()),
                                           choices, {.index_to_select = static_cast<size_t>(present)});
        if (!parser) return std::nullopt;
        return Link{link.url_class, *parser};
    });
}

void EditURLClassLinksPanel::Clear() {
    if (!Confirm(this, "Clear all the selected linked parsers?")) return;
    links_->EditSelected([](const Link& link) { return Link{link.url_class, nullptr}; });
}

void EditURLClassLinksPanel::FillGaps() {
    const URLClassKeysToParserKeys proposed =
        NetworkDomainManager::STATICLinkURLClassesAndParsers(url_classes_, parsers_, GetValue());
    std::vector<Link> filled;
    for (const Link& link : links_->GetData()) {
        if (PageParserPtr parser = FindParser(proposed, *link.url_class)) filled.push_back({link.url_class, parser});
    }
    if (links_->UpdateDatas(filled)) links_->Sort();
}

URLClassKeysToParserKeys EditURLClassLinksPanel::GetValue() {
    URLClassKeysToParserKeys links;
    for (const Link& link : links_->GetData()) {
        if (link.parser) links[link.url_class->url_class_key] = link.parser->GetParserKey();
    }
    return links;
}

}  // namespace tarvel::client
