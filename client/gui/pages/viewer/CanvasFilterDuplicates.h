#pragma once

#include <map>
#include <optional>

#include "client/gui/pages/viewer/CanvasWithHovers.h"
#include "client/gui/pages/viewer/ImagePrefetcher.h"
#include "client/media/duplicates/DuplicateBatch.h"
#include "client/media/rendering/ImageRenderer.h"

namespace tarvel::client {

// The duplicate filter: the user flips between the two files of each potential pair and says how they relate. Nothing
// is written before the user commits, at the end of a batch or on closing. Workers fetch each batch and score its pairs
// ahead of the user, so the window waits for neither the database nor the disk.
//
//     ShowInCanvasFrame<CanvasFilterDuplicates>(this, context_, search, both_files_match);
class CanvasFilterDuplicates : public CanvasWithHovers {
public:
    CanvasFilterDuplicates(wxWindow* parent, GUIContext& context, FileSearchContextPtr search, bool both_files_match);

    bool IgnoresClicks() const override {
        return CanvasWithHovers::IgnoresClicks() || !window_in_view_.IsMeant() || !pair_in_view_.IsMeant();
    }
    bool DecidesByClicks() const override { return true; }
    bool ReadyToClose() override;
    void CleanBeforeDestroy() override;
    std::string GetIndexString() const override;
    ScreenImage GetPrefetchedImage(const Hash& hash) const override { return prefetcher_.Find(hash); }

private:
    enum class Deletion { NEITHER, SHOWN, OTHER, BOTH };

    // The pair that the user flips through: the current pair of the batch. The last one also stays on show while the
    // user is asked whether to commit the batch.
    struct ShownPair {
        MediaSingletonPtr better;
        MediaSingletonPtr worse;
        // Keep both pictures decoded, which the prefetching of the next pairs would otherwise push out of the image
        // cache.
        std::vector<ImageRendererPtr> renderers = {};
        bool is_gone = false;  // one of its files was deleted elsewhere
    };

    void AddCommands();
    bool ProcessKey(const wxKeyEvent& event) override;
    void ProcessButtonOrWheel(wxMouseEvent& event) override;
    std::string GetNoMediaText() const override;
    Colour GetMediaBackgroundColour() const override;

    // ---- batches
    void FetchBatch();
    void FinishBatch();
    // Drops decisions that would delete a file in favour of one that has gone, and says so.
    std::string GetCommitQuestion(std::string_view afterwards = "");
    int64_t DropDecisionsWithoutKeptFile();
    void Commit();
    void CloseWithMessage(std::string_view message);
    std::string GetExitObjection() const;

    // ---- showing pairs
    bool IsThere(const MediaResult& file) const;
    bool CanShow(const MediaResult& file) const;
    std::vector<FilePair> GetNextPairs() const;
    void ShowNewPair();
    void ShowCurrentPair();
    void ShowNoPair();
    void ShowFile(const MediaSingletonPtr& file);
    void SwitchMedia();
    bool ShowsWorse() const { return shown_ && current_media_ == shown_->worse; }
    const MediaSingletonPtr& GetOtherFile() const { return ShowsWorse() ? shown_->better : shown_->worse; }
    void ProcessContentUpdates(const ServiceKeysToContentUpdates& updates);
    void CatchUp();

    void StartScoring(const FilePair& pair);
    std::optional<FilePair> FindBetterAndWorse(const FilePair& pair) const;  // std::nullopt until it is scored
    void PrefetchNeighbours() override;

    // ---- decisions
    bool CanDecide() const { return current_media_ && batch_.GetCurrentPair() && !asking_; }
    // Runs a function that shows dialogs, during which the pair stays. Returns false if the canvas is gone afterwards.
    bool Ask(const std::function<void()>& ask);
    void ProcessPair(DuplicateType type, Deletion deletion = Deletion::NEITHER,
                     std::shared_ptr<const DuplicateActionOptions> options = nullptr);
    void DoCustomAction();
    void DeleteByHand();
    void SkipPair(const Hashes& deleted = {});
    void GoBack();

    const FileSearchContextPtr search_;
    const bool both_files_match_;
    DuplicateBatch batch_;
    std::map<FilePair, std::optional<int>> scores_;  // of first against second; std::nullopt while a worker is at it
    std::optional<ShownPair> shown_;  // std::nullopt while pairs are fetched or the current one is scored
    InView pair_in_view_;             // the second half of a double click decides nothing about the next pair
    bool fetching_ = false;
    bool asking_ = false;
    ImagePrefetcher prefetcher_;
};

}  // namespace tarvel::client
