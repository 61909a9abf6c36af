#pragma once

#include <filesystem>
#include <optional>
#include <set>

#include "client/core/services/KnownServices.h"
#include "client/gui/widgets/windows/Panels.h"
#include "client/gui/widgets/windows/WindowTasks.h"

namespace tarvel {
enum HashType : int;
}

namespace tarvel::client {

class BetterButton;
template <class T>
class BetterChoice;
class BetterStaticText;
class TagFilterButton;
struct MigrationPlan;

// Sets up the copying or removal of mappings, siblings or parents between tag services and archive files, and starts it
// as a popup job, which goes on when the panel is closed. GUI thread only.
class MigrateTagsPanel : public ReviewPanel {
public:
    MigrateTagsPanel(wxWindow* parent, GUIContext& context, ServiceKey service_key,
                     std::optional<std::set<Hash>> hashes = std::nullopt);

private:
    struct Archive {
        std::filesystem::path path;
        std::optional<HashType> hash_type;  // none: the file cannot tell it, or is not chosen yet
    };
    // The source or the destination. An empty key in the choice stands for the archive.
    struct End {
        BetterChoice<ServiceKey>* choice = nullptr;
        BetterButton* path_button = nullptr;
        Archive archive;

        bool IsArchive() const;
    };

    void MakeFilters();
    void LayOut();

    void ContentTypeChanged();
    void SourceChanged();
    void UpdateActions();
    void UpdateControls();

    void ChooseSourceArchive();
    void ChooseDestinationArchive();
    WindowTasks::RunOptions WhileOpeningArchive();

    MigrationPlan GetPlan() const;
    void Go();

    GUIContext& context_;
    const ServiceKey service_key_;
    const std::optional<std::set<Hash>> hashes_;
    std::vector<KnownService> services_;  // those in the choices

    BetterChoice<ContentType>* content_type_;
    End source_, destination_;
    BetterChoice<std::set<ContentStatus>>* statuses_;
    BetterChoice<ContentUpdateAction>* action_;
    BetterButton* go_button_;
    BetterChoice<ServiceKey>* file_filter_;  // an empty key stands for the given files
    TagFilterButton *tag_filter_, *left_filter_, *right_filter_;
    BetterStaticText *source_hash_type_, *destination_hash_label_;
    BetterChoice<HashType>* destination_hash_type_;
    WindowTasks tasks_{this};
};

}  // namespace tarvel::client
