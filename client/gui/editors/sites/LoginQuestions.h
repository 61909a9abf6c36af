#pragma once

#include <wx/window.h>

#include "client/downloader/network/LoginScriptDomain.h"

namespace tarvel::client {

// Questions that the editors of logins and of login scripts share. Each returns nullopt on cancel. GUI thread only.

// Asks what a login gives access to, and for a description of that. `previous` is preselected, and its description is
// kept while its type is.
std::optional<LoginExampleDomain> AskForAccess(wxWindow* parent, const std::string& domain,
                                               const std::optional<LoginExampleDomain>& previous = std::nullopt);

// A script that defines no credentials gets none, without a dialog.
std::optional<LoginCredentials> AskForCredentials(wxWindow* parent, const LoginScriptDomain& script,
                                                  const LoginCredentials& previous);

}  // namespace tarvel::client
