#include "client/gui/manage/files/FilenameTaggingOptionsPanel.h"

#include <fmt/format.h>

#include "client/core/tag_rules/TagRules.h"
#include "foundation/base/text/Tags.h"

namespace tarvel::client {

std::set<std::string> FileListTagger::GetTags(size_t index, const std::filesystem::path& path,
                                              const TagRules& rules) const {
    std::set<std::string> own;
    if (auto found = single_tags.find(path); found != single_tags.end()) own = found->second;
    if (!numbering.tag_namespace.empty()) {
        const int64_t number = numbering.base + static_cast<int64_t>(index) * numbering.step;
        own.insert(fmt::format("{}:{}", numbering.tag_namespace, number));
    }

    std::set<std::string> tags = options.GetTags(service_key, path, rules);
    if (!own.empty()) {
        own = rules.ExpandTags(service_key, rules.CollapseTags(service_key, CleanTags(own)));
        tags.merge(rules.FilterCensoredTags(service_key, own));
    }
    return tags;
}

std::string ToPreview(const std::set<std::string>& tags) {
    std::vector<std::string> texts;
    for (const std::string& tag : tags) texts.push_back(HasText(tag, ",") ? fmt::format("\"{}\"", tag) : tag);
    return JoinTexts(texts, ", ");
}

FilenameTaggingOptionsPanel::FilenameTaggingOptionsPanel(wxWindow* parent, GUIContext& context, ServiceKey service_key,
                                                         const std::function<void()>& on_change,
                                                         const FilenameTaggingOptions& options, bool with_file_list)
    : BetterNotebook(parent), service_key_(std::move(service_key)) {
    simple_ = AppendPage(new FilenameTaggingSimplePage(this, context, service_key_, on_change, options, with_file_list),
                         "simple", true);
    advanced_ = AppendPage(new FilenameTaggingAdvancedPage(this, on_change, options, with_file_list), "advanced");
}

FilenameTaggingOptions FilenameTaggingOptionsPanel::GetFilenameTaggingOptions() const {
    FilenameTaggingOptions options;
    simple_->FillOptions(options);
    advanced_->FillOptions(options);
    return options;
}

FileListTagger FilenameTaggingOptionsPanel::GetTagger() const {
    return {service_key_, GetFilenameTaggingOptions(), simple_->GetSingleTags(), advanced_->GetNumbering()};
}

}  // namespace tarvel::client
