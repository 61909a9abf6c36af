#pragma once

#include "client/downloader/seeds/ImportTopics.h"
#include "client/gui/editors/importing/GalleryLogAccess.h"
#include "client/gui/widgets/lists/BetterListCtrl.h"
#include "client/gui/widgets/windows/Panels.h"
#include "client/gui/widgets/windows/WindowTasks.h"

namespace tarvel::client {

class BetterStaticText;
class GallerySeedLog;

// Lists a gallery log and follows its changes. Its menu changes the log itself, so a dialog that can be cancelled gives
// it a duplicate.
class EditGallerySeedLogPanel : public EditPanel<std::shared_ptr<GallerySeedLog>> {
public:
    EditGallerySeedLogPanel(wxWindow* parent, GUIContext& context, GalleryLogAccess access, Value log);

    Value GetValue() override { return log_; }

protected:
    std::string DescribeValue() override;

private:
    ListRow GetRow(const GallerySeed& seed) const;
    void UpdateRows(const GallerySeeds& seeds);
    void FillMenu(wxMenu* menu);

    std::vector<std::string> GetSelectedURLs() const;
    void CopySelectedNotes();
    void TrySelectedAgain(bool can_generate_more_pages);
    void SkipSelected();

    GUIContext& context_;
    const GalleryLogAccess access_;
    const Value log_;
    BetterStaticText* summary_;
    BetterListCtrl<GallerySeedPtr>* list_;
    WindowTasks tasks_{this};
};

// Opens those that are web URLs. If there are more than ten, it first asks the question.
void OpenURLsInWebBrowser(wxWindow* parent, GUIContext& context, const std::vector<std::string>& urls,
                          std::string_view question);

}  // namespace tarvel::client
