#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "client/core/commands/ApplicationCommand.h"
#include "client/core/services/KnownServices.h"
#include "client/media/lists/Media.h"
#include "foundation/base/model/ContentUpdate.h"

class wxWindow;

namespace tarvel::client {

class GUIContext;

// Sets, flips or steps a tag or a rating of the media, as a content command says; may ask for a petition's reason.
// Returns whether the command was handled: not when it is a simple one, or its service is gone. GUI thread only.
bool ApplyContentApplicationCommandToMedia(wxWindow* parent, GUIContext& context, const ApplicationCommand& command,
                                           const std::vector<MediaPtr>& media);

// The rules of that, without windows. Nullopt for a service that has neither tags nor ratings.
std::optional<std::vector<ContentUpdate>> GetContentCommandUpdates(
    const ApplicationCommand::Content& command, const KnownService& service,
    const std::vector<MediaSingletonPtr>& files,
    const std::function<std::vector<std::string>(const std::string& tag)>& get_parents,
    const std::function<std::optional<std::string>()>& ask_reason);

// Asks before files that were rated differently all get the same rating, which cannot be undone.
bool ConfirmRatings(wxWindow* parent, const std::vector<MediaSingletonPtr>& files,
                    const ServiceKeysToContentUpdates& ratings);

}  // namespace tarvel::client
