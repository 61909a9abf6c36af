#pragma once

namespace tarvel::client {

class ClientOptions;
class TagParentsManager;
class TagSiblingsManager;

// Lets all that keeps an option for itself, since it is asked very often or knows no client, follow the options: the
// texts of times and tags, and the managers. The controller calls it once it has the stored options, and at each
// 'notify_new_options'.
void ApplyOptions(const ClientOptions& options, TagSiblingsManager& siblings, TagParentsManager& parents);

}  // namespace tarvel::client
