#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "client/media/results/MediaResult.h"
#include "foundation/base/model/Enumerations.h"

class wxWindow;

// Setting a duplicate relationship within a group of files. For "better" and "same quality" the first file is paired
// with each other one; for the other types, every file with every other. GUI thread only.

namespace tarvel::client {

class GUIContext;
struct DuplicateActionOptions;

// Asks first. Returns whether anything was written; database reads made afterwards see it, unless there are so many
// pairs that a worker writes them. Without custom merge options the user's default ones for the type apply.
bool SetDuplicates(wxWindow* parent, GUIContext& context, DuplicateType duplicate_type,
                   const std::vector<MediaResultPtr>& group,
                   const std::shared_ptr<const DuplicateActionOptions>& custom_options = nullptr);
// The same without the question.
bool WriteDuplicates(GUIContext& context, DuplicateType duplicate_type, const std::vector<MediaResultPtr>& group,
                     const std::shared_ptr<const DuplicateActionOptions>& custom_options = nullptr);

// Returns false, and says why, while a worker still writes relationships of these files; without hashes, of any files.
bool CanTakeBackDuplicates(wxWindow* parent, const std::optional<std::vector<Hash>>& hashes);

}  // namespace tarvel::client
