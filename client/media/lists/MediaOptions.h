#pragma once

#include "client/core/options/ClientOptions.h"
#include "client/core/options/LegacyOptions.h"
#include "client/media/duplicates/DuplicateComparison.h"
#include "client/media/lists/MediaListOptions.h"

namespace tarvel::client {

// What this folder wants to know, from the options of the running client. Those must outlive it.
class MediaOptions : public MediaListOptions {
public:
    MediaOptions(const ClientOptions& options, const LegacyOptionsSnapshot& legacy_options)
        : options_(options), legacy_options_(legacy_options) {}

    MediaSort GetFallbackSort() const override { return *options_.GetFallbackSort(); }
    bool RemoveTrashedFiles() const override { return legacy_options_.Load()->remove_trashed_files; }
    MediaViewerAction GetMediaShowAction(Mime mime) const override { return options_.GetMediaShowAction(mime); }
    std::string GetHasAudioLabel() const override { return options_.GetString("has_audio_label"); }

    DuplicateScores GetDuplicateScores() const;

private:
    const ClientOptions& options_;
    const LegacyOptionsSnapshot& legacy_options_;
};

}  // namespace tarvel::client
