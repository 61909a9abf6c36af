#pragma once

#include <vector>

#include "foundation/base/Bytes.h"

class wxWindow;

// Commands that undo earlier duplicate decisions about files. Each asks first, then queues one write; without hashes it
// does nothing. GUI thread only.

namespace tarvel::client {

class GUIContext;

void ClearFalsePositives(wxWindow* parent, GUIContext& context, const std::vector<Hash>& hashes);
void DissolveAlternateGroup(wxWindow* parent, GUIContext& context, const std::vector<Hash>& hashes);
void DissolveDuplicateGroup(wxWindow* parent, GUIContext& context, const std::vector<Hash>& hashes);
void RemoveFromAlternateGroup(wxWindow* parent, GUIContext& context, const std::vector<Hash>& hashes);
void RemoveFromDuplicateGroup(wxWindow* parent, GUIContext& context, const std::vector<Hash>& hashes);
void RemovePotentials(wxWindow* parent, GUIContext& context, const std::vector<Hash>& hashes);
void ResetPotentialSearch(wxWindow* parent, GUIContext& context, const std::vector<Hash>& hashes);

}  // namespace tarvel::client
